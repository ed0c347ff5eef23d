import { continueWith, prepareDependencies, prepareElectron, prepareSystem } from './setup.mjs'

prepareDependencies()
prepareSystem(prepareElectron() ? 'start in Electron' : 'start')
continueWith('run.mjs', process.argv.slice(2))
