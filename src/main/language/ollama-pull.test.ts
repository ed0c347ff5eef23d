import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { pullOllamaModel } from './ollama-pull.ts'

test('a download that stands still is given up, but not while the server checks what has come', async () => {
  const line = (status: string) => `${JSON.stringify({ status, total: 100, completed: 40 })}\n`
  const server = createServer(async (_, response) => {
    response.write(line('verifying sha256 digest'))
    await pause(1500)
    while (!response.destroyed) {
      response.write(line('pulling layer'))
      await pause(20)
    }
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await pause(50)
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const told: string[] = []
  const pull = pullOllamaModel(url, 'large', new AbortController().signal, ({ status }) => told.push(status), 1000)
  await expect(pull).rejects.toMatchObject({ reason: { key: 'error.download' } })
  expect(told).toContain('pulling layer')
})
