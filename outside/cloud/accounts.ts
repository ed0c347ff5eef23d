import { createHash, createHmac, randomBytes, randomUUID } from 'node:crypto'
import { type Database, literal } from './database.ts'

interface Person {
  id: string
  email: string
}

interface Session {
  id: string
  person: Person
  refreshToken: string
  /** It works until the new one is used: the answer with that may have been lost. */
  earlier?: string
}

const SECRET = randomBytes(32)
/** Its own clock, which no test sets together with the program's. */
const now = () => performance.timeOrigin + performance.now()
const encoded = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')

/** Sign-in by code exchange, with refresh tokens that serve once. */
export class Accounts {
  /** Whoever uses the browser. */
  browserUser = 'ann@example.com'
  accessSeconds = 3600
  /** Hears the way back to the program, for those whose browser can't follow it. */
  onSignIn: (link: string) => void = () => {}
  readonly #database: Database
  readonly #sessions = new Set<Session>()
  readonly #codes = new Map<string, { challenge: string; email: string }>()

  constructor(database: Database) {
    this.#database = database
  }

  async person(email: string): Promise<Person> {
    const [person] = await this.#database.query<Person>(
      `insert into auth.users (email) values (${literal(email)})
        on conflict (email) do update set email = excluded.email returning id, email`,
    )
    if (!person) throw new Error('No such person')
    return person
  }

  async signIn(email: string) {
    const session = { id: randomUUID(), person: await this.person(email), refreshToken: randomUUID() }
    this.#sessions.add(session)
    return this.#tokens(session)
  }

  /** Ends every session of the account, as signing out everywhere on another device does. */
  async endSessions(email: string): Promise<void> {
    for (const session of this.#sessions) if (session.person.email === email) this.#sessions.delete(session)
  }

  userOf(headers: Headers): string | null {
    return this.#claimsOf(headers)?.sub ?? null
  }

  #claimsOf(headers: Headers): { sub: string; session_id: string } | null {
    const token = headers.get('authorization')?.replace('Bearer ', '') ?? ''
    const [head, body, signature] = token.split('.')
    if (!body || signature !== this.#sign(`${head}.${body}`)) return null
    const claims = JSON.parse(Buffer.from(body, 'base64url').toString())
    return claims.exp * 1000 > now() ? claims : null
  }

  async answer(path: string, url: URL, headers: Headers, body: string): Promise<Response> {
    const refuse = (code: string, message: string) =>
      Response.json({ code, error_code: code, msg: message }, { status: 400 })
    const query = url.searchParams
    if (path === 'authorize') {
      const code = randomUUID()
      this.#codes.set(code, { challenge: query.get('code_challenge') ?? '', email: this.browserUser })
      const back = new URL(query.get('redirect_to') ?? '')
      back.searchParams.set('code', code)
      this.onSignIn(back.href)
      return new Response(null, { status: 302, headers: { location: back.href } })
    }
    if (path === 'token' && query.get('grant_type') === 'pkce') {
      const { auth_code: code, code_verifier: verifier } = JSON.parse(body) as Record<string, string>
      const waiting = this.#codes.get(code ?? '')
      this.#codes.delete(code ?? '')
      const challenge = createHash('sha256')
        .update(verifier ?? '')
        .digest('base64url')
      if (waiting?.challenge !== challenge) return refuse('bad_code_verifier', 'The code is not from this client')
      return Response.json(await this.signIn(waiting.email))
    }
    if (path === 'token') {
      const { refresh_token: given } = JSON.parse(body) as Record<string, string>
      const session = [...this.#sessions].find((known) => [known.refreshToken, known.earlier].includes(given))
      if (!session || !given) return refuse('refresh_token_not_found', 'Invalid Refresh Token: Refresh Token Not Found')
      if (given === session.refreshToken) {
        session.earlier = given
        session.refreshToken = randomUUID()
      }
      return Response.json(this.#tokens(session))
    }
    const sessionId = this.#claimsOf(headers)?.session_id
    const session = [...this.#sessions].find(({ id }) => id === sessionId)
    if (!session) return Response.json({ code: 'session_not_found', msg: 'Session not found' }, { status: 403 })
    if (path === 'user') return Response.json(userRecord(session.person))
    if (path === 'logout') {
      this.#sessions.delete(session)
      return new Response(null, { status: 204 })
    }
    return Response.json({ msg: 'Not found' }, { status: 404 })
  }

  #tokens({ id, person, refreshToken }: Session) {
    const expiresAt = Math.floor(now() / 1000) + this.accessSeconds
    const { id: sub, email } = person
    const claims = { sub, email, session_id: id, role: 'authenticated', exp: expiresAt, jti: randomUUID() }
    const unsigned = `${encoded({ alg: 'HS256', typ: 'JWT' })}.${encoded(claims)}`
    return {
      access_token: `${unsigned}.${this.#sign(unsigned)}`,
      refresh_token: refreshToken,
      token_type: 'bearer',
      expires_in: this.accessSeconds,
      expires_at: expiresAt,
      user: userRecord(person),
    }
  }

  #sign(text: string): string {
    return createHmac('sha256', SECRET).update(text).digest('base64url')
  }
}

function userRecord({ id, email }: Person) {
  return { id, email, aud: 'authenticated', role: 'authenticated', app_metadata: {}, user_metadata: {}, created_at: '' }
}
