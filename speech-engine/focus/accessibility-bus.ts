import type { EventEmitter } from 'node:events'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { Message, type MessageBus, sessionBus, Variant } from '@jellybrick/dbus-next'

/** An object of another program, as the accessibility bus names it. */
export type Accessible = readonly [program: string, path: string]

export interface AccessibilityBus {
  call(of: Accessible, member: string, signature?: string, ...values: unknown[]): Promise<unknown[]>
  property(of: Accessible, name: string): Promise<unknown>
  /** Hears one kind of event, such as "object:state-changed:focused", from all programs. */
  listen(event: string, hear: (from: Accessible, detail: number) => void): Promise<void>
  /** The id of the process that an element belongs to. */
  processOf(element: Accessible): Promise<number>
  readonly isOpen: boolean
  close(): void
}

/** The desktop's session bus; without one there is no accessibility bus either. */
function sessionAddress(): string | undefined {
  const { DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: folder } = process.env
  if (address) return address
  const socket = folder && join(folder, 'bus')
  return socket && existsSync(socket) ? `unix:path=${socket}` : undefined
}

/** Null on a machine without one. */
export async function openAccessibilityBus(): Promise<AccessibilityBus | null> {
  const address = sessionAddress()
  const session = address && (await connect(address).catch(() => null))
  if (!session) return null
  try {
    const status = ['org.a11y.Bus', '/org/a11y/bus'] as const
    const [own] = await request(session, status, 'org.a11y.Bus.GetAddress')
    // Some toolkits describe their windows only to somebody who says that he listens.
    const wanted = ['org.a11y.Status', 'IsEnabled', new Variant('b', true)]
    await request(session, status, 'org.freedesktop.DBus.Properties.Set', 'ssv', ...wanted).catch(() => {})
    return overConnection(await connect(String(own)))
  } catch {
    return null
  } finally {
    session.disconnect()
  }
}

const DAEMON = ['org.freedesktop.DBus', '/org/freedesktop/DBus'] as const

function overConnection(bus: MessageBus): AccessibilityBus {
  let isOpen = true
  const close = () => {
    isOpen = false
  }
  // The bus itself doesn't tell of its end.
  const { _connection: connection } = bus as unknown as { _connection: EventEmitter }
  connection.on('end', close)
  bus.on('error' as 'connect', close)
  return {
    get isOpen() {
      return isOpen
    },
    call: (of, member, signature, ...values) => request(bus, of, `org.a11y.atspi.${member}`, signature, ...values),
    async property(of, name) {
      const [interfaceName, property] = name.split('.')
      const member = 'org.freedesktop.DBus.Properties.Get'
      const [answer] = await request(bus, of, member, 'ss', `org.a11y.atspi.${interfaceName}`, property)
      return (answer as Variant).value
    },
    async listen(event, hear) {
      const [family = '', kind = '', detail] = event.split(':')
      const member = kind.replace(/(?:^|-)(\w)/g, (_, letter: string) => letter.toUpperCase())
      const source = `org.a11y.atspi.Event.${family === 'window' ? 'Window' : 'Object'}`
      bus.on('message', ({ interface: from, member: name, body, sender, path }) => {
        if (from !== source || name !== member || (detail && body[0] !== detail)) return
        hear([sender, path], Number(body[1]))
      })
      const rule = `type='signal',interface='${source}',member='${member}'${detail ? `,arg0='${detail}'` : ''}`
      await request(bus, DAEMON, 'org.freedesktop.DBus.AddMatch', 's', rule)
      const registry = ['org.a11y.atspi.Registry', '/org/a11y/atspi/registry'] as const
      await request(bus, registry, 'org.a11y.atspi.Registry.RegisterEvent', 's', event)
    },
    async processOf([program]) {
      const [id] = await request(bus, DAEMON, 'org.freedesktop.DBus.GetConnectionUnixProcessID', 's', program)
      return Number(id)
    },
    close() {
      close()
      bus.disconnect()
    },
  }
}

function connect(busAddress: string): Promise<MessageBus> {
  return new Promise((resolve, reject) => {
    const bus = sessionBus({ busAddress })
    bus.once('connect', () => resolve(bus))
    bus.on('error' as 'connect', reject)
  })
}

async function request(
  bus: MessageBus,
  [destination, path]: Accessible,
  member: string,
  signature = '',
  ...body: unknown[]
): Promise<unknown[]> {
  const at = member.lastIndexOf('.')
  const message = { destination, path, interface: member.slice(0, at), member: member.slice(at + 1), signature, body }
  return (await bus.call(new Message(message)))?.body ?? []
}
