import { existsSync, readFileSync, rmSync } from 'node:fs'
import type { Backend } from '../../outside/cloud/backend.ts'
import { until } from './display.ts'
import type { Program } from './program.ts'

/** As a person does in their browser, which then calls the program back. `opened` gets the address that it opens. */
export async function signIn(
  program: Pick<Program, 'main' | 'startAgain'>,
  cloud: Backend,
  opened: string,
): Promise<void> {
  rmSync(opened, { force: true })
  await program.main.evaluate('void desktopApi.cloudSync.signIn({ provider: "google" })')
  const address = await until('the browser', () => (existsSync(opened) ? readFileSync(opened, 'utf8') : undefined))
  const page = await cloud.accounts.answer('authorize', new URL(address), new Headers(), '')
  await program.startAgain(page.headers.get('location') ?? '')
}
