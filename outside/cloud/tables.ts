import type { Transaction } from '@electric-sql/pglite'
import { type Database, identifier, literal, type Row } from './database.ts'

/** The tables and functions of the database over HTTP, as far as the program asks for them. */

const NOT_FILTERS = ['select', 'order', 'limit', 'offset', 'columns', 'on_conflict', 'or']
const COMPARISONS: Readonly<Record<string, string>> = {
  eq: '=',
  neq: '<>',
  gt: '>',
  gte: '>=',
  lt: '<',
  lte: '<=',
  ilike: 'ilike',
}

export interface TableRequest {
  method: string
  url: URL
  headers: Headers
  body: string
  userId: string | null
  /** The most rows of one answer, whatever is asked for. */
  rowCap: number
}

export async function answerTable(database: Database, name: string, request: TableRequest): Promise<Response> {
  const { url, headers, userId } = request
  try {
    const rows = await database.as(userId, (transaction) => run(transaction, name, request))
    const isWrite = request.method !== 'GET'
    if (isWrite && !headers.get('prefer')?.includes('return=representation')) return new Response(null, { status: 204 })
    if (!headers.get('accept')?.includes('vnd.pgrst.object')) return Response.json(rows)
    if (rows.length === 1) return Response.json(rows[0])
    const message = 'Cannot coerce the result to a single JSON object'
    return Response.json(
      { code: 'PGRST116', message, details: `The result contains ${rows.length} rows` },
      { status: 406 },
    )
  } catch (thrown) {
    return refusal(thrown, url)
  }
}

export async function answerFunction(database: Database, name: string, request: TableRequest): Promise<Response> {
  const parameters = Object.entries(JSON.parse(request.body || '{}') as Row)
  const values = parameters.map(([key, value]) => `${identifier(key)} => ${jsonLiteral(value)}`)
  try {
    return await database.as(request.userId, async (transaction) => {
      const { rows: known } = await transaction.query<{ proretset: boolean; isVoid: boolean }>(
        `select proretset, prorettype = 'void'::regtype as "isVoid" from pg_proc
          where proname = ${literal(name)} and pronamespace = 'public'::regnamespace`,
      )
      if (!known[0]) return Response.json({ code: 'PGRST202', message: `No function ${name}` }, { status: 404 })
      const call = `public.${identifier(name)}(${values.join(', ')})`
      if (known[0].isVoid) {
        await transaction.query(`select ${call}`)
        return new Response(null, { status: 204 })
      }
      return Response.json(await asJson(transaction, `select * from ${call}`))
    })
  } catch (thrown) {
    return refusal(thrown, request.url)
  }
}

function run(transaction: Transaction, name: string, request: TableRequest): Promise<Row[]> {
  const { method, url } = request
  const parameters = url.searchParams
  const table = `public.${identifier(name)}`
  const where = conditions(parameters, table)
  const selected = columnList(parameters.get('select') ?? '*', table)
  if (method === 'GET') {
    const order = parameters.get('order')?.split(',').map(orderTerm).join(', ')
    const limit = Math.min(Number(parameters.get('limit') ?? Number.POSITIVE_INFINITY), request.rowCap)
    const tail = `${order ? `order by ${order}` : ''} ${Number.isFinite(limit) ? `limit ${limit}` : ''}`
    return asJson(transaction, `select ${selected} from ${table} ${where} ${tail}`)
  }
  const returning = `returning ${selected}`
  if (method === 'DELETE') return asJson(transaction, `delete from ${table} ${where} ${returning}`)

  const body = JSON.parse(request.body) as Row | Row[]
  const rows = Array.isArray(body) ? body : [body]
  const columns = [...new Set(rows.flatMap(Object.keys))].map(identifier)
  const given = `json_populate_recordset(null::${table}, ${literal(JSON.stringify(rows))}) given`
  const set = (source: string) => columns.map((column) => `${column} = ${source}.${column}`).join(', ')
  if (method === 'PATCH') {
    return asJson(transaction, `update ${table} set ${set('given')} from ${given} ${where} ${returning}`)
  }
  const target = (parameters.get('on_conflict') ?? 'id').split(',').map(identifier).join(', ')
  const resolution = /resolution=(\w+)/.exec(request.headers.get('prefer') ?? '')?.[1]
  const answers = { merge: `do update set ${set('excluded')}`, ignore: 'do nothing' }
  const onConflict = resolution ? `on conflict (${target}) ${answers[resolution as keyof typeof answers]}` : ''
  const insert = `insert into ${table} (${columns.join(', ')}) select ${columns.join(', ')} from ${given}`
  return asJson(transaction, `${insert} ${onConflict} ${returning}`)
}

/** The database prints the rows itself: its times have more digits than a date of this language. */
async function asJson(transaction: Transaction, statement: string): Promise<Row[]> {
  const { rows } = await transaction.query<{ rows: Row[] | null }>(
    `with found as (${statement}) select json_agg(found) as rows from found`,
  )
  return rows[0]?.rows ?? []
}

function columnList(text: string, table: string): string {
  const columns = text === '*' ? ['*'] : text.split(',').map(identifier)
  return columns.map((column) => `${table}.${column}`).join(', ')
}

function orderTerm(term: string): string {
  const [column = '', direction] = term.split('.')
  return `${identifier(column)} ${direction === 'desc' ? 'desc' : 'asc'}`
}

function conditions(parameters: URLSearchParams, table: string): string {
  const terms = [...parameters]
    .filter(([name]) => !NOT_FILTERS.includes(name))
    .map(([column, filter]) => condition(`${column}.${filter}`, table))
  const alternatives = parameters.get('or')
  if (alternatives) terms.push(group('or', alternatives, table))
  return terms.length > 0 ? `where ${terms.join(' and ')}` : ''
}

/** A condition as the address writes it: column.operator.value, or a group of them. */
function condition(text: string, table: string): string {
  const nested = /^(and|or)(\(.*\))$/s.exec(text)
  if (nested) return group(nested[1] ?? '', nested[2] ?? '', table)
  const [, column = '', operator = '', value = ''] = /^([^.]+)\.([^.]+)\.(.*)$/s.exec(text) ?? []
  const left = `${table}.${identifier(column)}`
  if (operator === 'is') return `${left} is ${value === 'null' ? 'null' : literal(value)}`
  if (operator === 'in')
    return `${left} in (${members(value)
      .map((member) => literal(unquoted(member)))
      .join(', ')})`
  const comparison = COMPARISONS[operator]
  if (!comparison) throw new Error(`Unknown operator "${operator}"`)
  const right = operator === 'ilike' ? unquoted(value).replaceAll('*', '%') : unquoted(value)
  return `${left} ${comparison} ${literal(right)}`
}

function group(word: string, text: string, table: string): string {
  return `(${members(text)
    .map((member) => condition(member, table))
    .join(` ${word} `)})`
}

/** Splits "(a,b(c,d))" at its own commas. */
function members(text: string): string[] {
  const found = text.slice(1, -1).match(/(?:"(?:\\.|[^"\\])*"|\((?:"(?:\\.|[^"\\])*"|[^()"])*\)|[^,"(])+/gs)
  return found ?? []
}

function unquoted(text: string): string {
  return text.startsWith('"') ? text.slice(1, -1).replace(/\\(.)/gs, '$1') : text
}

function jsonLiteral(value: unknown): string {
  if (value === null) return 'null'
  return literal(typeof value === 'object' ? JSON.stringify(value) : String(value))
}

/** With the status that the real service gives to each code. */
function refusal(thrown: unknown, url: URL): Response {
  const { code = 'XX000', message = String(thrown), detail = null } = thrown as Record<string, string>
  const isConflict = code === '23503' || code === '23505'
  const isOwnFault = /^(22|23|42|P0001)/.test(code)
  const status = code === '42501' ? 403 : isConflict ? 409 : isOwnFault ? 400 : 500
  if (code.startsWith('42') && code !== '42501') console.error(`${url.pathname}: ${message}`)
  return Response.json({ code, message, details: detail, hint: null }, { status })
}
