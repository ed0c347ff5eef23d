import '../../../../desktop-stand-in/register.ts'

await import('./copy.ts')
