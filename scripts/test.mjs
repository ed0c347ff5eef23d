import { continueWith, prepareDependencies, prepareSystem, prepareWine } from './setup.mjs'

prepareDependencies()
prepareSystem('test')
prepareWine()
continueWith('check.mjs', process.argv.slice(2))
