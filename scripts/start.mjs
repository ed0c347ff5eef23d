import { continueWith, prepareDependencies, prepareSystem } from './setup.mjs'

prepareDependencies()
// Electron brings what its windows need.
if (!process.argv.includes('--electron')) prepareSystem('start')
continueWith('run.mjs', process.argv.slice(2))
