import { startModelServer } from './server.ts'

const port = Number(process.argv[2] ?? 11434)
const { url } = await startModelServer(port)
console.log(`Model server stand-in on ${url}`)
