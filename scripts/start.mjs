import { continueWith, prepareDependencies, prepareElectron, prepareSystem } from './setup.mjs'

prepareDependencies()
prepareSystem(prepareElectron() ? 'start' : 'start in an older Electron')
continueWith('run.mjs', process.argv.slice(2))
