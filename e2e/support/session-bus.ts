import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { fileURLToPath } from 'node:url'
import { Message, sessionBus } from '@jellybrick/dbus-next'
import { end, until } from './display.ts'

/** How the programs of a login session find each other, apart from those of other tests. */
export interface SessionBus {
  address: string
  stop(): Promise<void>
}

/** Its programs see `folder` as the user's home. */
export async function openSessionBus(folder: string, environment: Record<string, string> = {}): Promise<SessionBus> {
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address=3', `--address=unix:dir=${folder}`], {
    env: { ...process.env, HOME: folder, XDG_RUNTIME_DIR: folder, ...environment },
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const [address] = await once(bus.stdio[3] as NodeJS.ReadableStream, 'data')
  return { address: String(address).trim(), stop: async () => void (await end(bus)) }
}

/** Answers a list of the files that are shown to the user from now on. */
export async function openFileManager({ address }: SessionBus): Promise<readonly string[]> {
  const shown: string[] = []
  const connection = sessionBus({ busAddress: address })
  connection.addMethodHandler((message) => {
    if (message.member !== 'ShowItems') return false
    shown.push(...(message.body[0] as string[]).map((address) => fileURLToPath(address)))
    connection.send(Message.newMethodReturn(message, '', []))
    return true
  })
  await connection.requestName('org.freedesktop.FileManager1', 0)
  return shown
}

/** Opens the user's keyring, in which Electron keeps its key with `--password-store=gnome-libsecret`. */
export async function openKeyring({ address }: SessionBus, folder: string): Promise<() => Promise<unknown>> {
  const environment = { HOME: folder, XDG_RUNTIME_DIR: folder, DBUS_SESSION_BUS_ADDRESS: address }
  const keyring = spawn('gnome-keyring-daemon', ['--unlock', '--foreground', '--components=secrets'], {
    env: { ...process.env, ...environment },
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  keyring.stdin.end('password')
  const connection = sessionBus({ busAddress: address })
  const isThere = new Message({
    destination: 'org.freedesktop.DBus',
    path: '/org/freedesktop/DBus',
    interface: 'org.freedesktop.DBus',
    member: 'NameHasOwner',
    signature: 's',
    body: ['org.freedesktop.secrets'],
  })
  await until('the keyring', async () => (await connection.call(isThere))?.body[0])
  connection.disconnect()
  return () => end(keyring)
}
