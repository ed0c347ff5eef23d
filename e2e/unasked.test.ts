import { setTimeout as pause } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { ask, startProgram } from './support/program.ts'
import { watchNetwork } from './support/watched-network.ts'

test('nothing leaves the machine before somebody asks for it', async () => {
  const { args, environment, wanted, stop } = await watchNetwork()
  onTestFinished(stop)
  const program = await startProgram({ args, environment, settings: { language: 'en' } })
  onTestFinished(async () => void (await program.stop()))
  const { main } = program
  await main.locator('nav').getByRole('button', { name: 'AI chat' }).click()
  await main.getByRole('textbox').fill('Wrods that a speling checker would like')
  for (const page of ['Dictionary', 'Records', 'Settings']) {
    await main.locator('nav').getByRole('button', { name: page }).click()
  }
  // What Chromium does by itself begins some seconds after its start.
  await pause(15_000)
  expect(wanted()).toEqual([])

  // The watch sees both ways out. Pages have no other that they may take.
  const session = await main.context().newCDPSession(main)
  await session.send('Page.setBypassCSP', { enabled: true })
  await main.reload()
  await main.evaluate("fetch('http://page.example').catch(() => {})")
  await ask(program, 'stt.testConnection', { provider: 'openai', apiKey: 'key', baseUrl: 'http://main.example' })
  expect(wanted()).toEqual(['http://page.example/', 'main.example:80'])
})
