import { registerHooks } from 'node:module'

/** With `node --import` of this file, the program's modules run without Electron. */
const standIn = new URL('./electron.ts', import.meta.url).href
registerHooks({
  resolve: (name, context, next) => (name === 'electron' ? { url: standIn, shortCircuit: true } : next(name, context)),
})
