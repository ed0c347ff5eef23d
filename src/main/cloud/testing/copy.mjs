import '../../../../desktop-stand-in/register.ts'

const { hurryTime } = await import('./clock.ts')
hurryTime()
await import('./copy.ts')
