import { continueWith, prepareDependencies, prepareSystem } from './setup.mjs'

prepareDependencies()
prepareSystem('test')
continueWith('check.mjs', process.argv.slice(2))
