import { continueWith, prepareDependencies } from './setup.mjs'

prepareDependencies()
continueWith('make-installer.mjs', process.argv.slice(2))
