import { continueWith, prepareDependencies, prepareSystem } from './setup.mjs'

prepareDependencies()
prepareSystem('build')
continueWith('make-installer.mjs', process.argv.slice(2))
