/** Runs the program in a folder, as Electron's own default program does for `electron FOLDER ARGUMENTS`. */
const { readFileSync } = require('node:fs')
const Module = require('node:module')
const { join, resolve } = require('node:path')
const { app } = require('electron')

Object.defineProperty(process, 'defaultApp', { value: true, enumerable: true })
const place = process.argv.findIndex((value, index) => index > 0 && !value.startsWith('-'))
const folder = resolve(process.argv[place])
// Electron takes its own switches, which stand before the folder, out of the list.
process.argv.splice(1, place - 1)
const {
  name,
  productName = name,
  version,
  desktopName,
  main,
} = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
app.setVersion(version)
app.name = productName
app.setDesktopName?.(desktopName ?? `${productName}.desktop`)
app.setAppPath(folder)
Module._load(join(folder, main), Module, true)
