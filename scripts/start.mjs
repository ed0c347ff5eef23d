import { continueWith, prepareDependencies, prepareSystem } from './setup.mjs'

prepareDependencies()
prepareSystem('start')
continueWith('run.mjs', process.argv.slice(2))
