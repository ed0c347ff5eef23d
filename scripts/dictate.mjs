import { continueWith, prepareDependencies, prepareSystem } from './setup.mjs'

prepareDependencies()
prepareSystem('test')
continueWith('dictate-file.mjs', process.argv.slice(2))
