import { continueWith, prepareDependencies, prepareSystem } from './setup.mjs'

prepareDependencies()
prepareSystem('test')
continueWith('look-steps.mjs', process.argv.slice(2))
