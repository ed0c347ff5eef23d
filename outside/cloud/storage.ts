import { type Database, literal } from './database.ts'
import type { TableRequest } from './tables.ts'

/** Recordings, in the bucket's own table so that its rules hold for them. */
export async function answerObject(
  database: Database,
  path: string[],
  { method, url, body, bytes, headers, userId }: TableRequest & { bytes: Buffer },
): Promise<Response> {
  const [, ...rest] = path.map(decodeURIComponent)
  const isSigning = rest[0] === 'sign'
  const [bucket = '', ...keys] = isSigning ? rest.slice(1) : rest
  const key = keys.join('/')
  const named = `bucket_id = ${literal(bucket)} and name = ${literal(key)}`
  const refuse = (status: number, message: string) =>
    Response.json({ statusCode: String(status), error: message, message }, { status: 400 })

  if (isSigning && method === 'GET') {
    const [object] = await database.query<{ bytes: Uint8Array; mime_type: string }>(
      `select bytes, mime_type from storage.objects where ${named}`,
    )
    const isValid = url.searchParams.get('token') === 'signed'
    if (!object || !isValid) return refuse(404, 'Object not found')
    return new Response(Buffer.from(object.bytes), { headers: { 'content-type': object.mime_type } })
  }
  try {
    return await database.as(userId, async (transaction) => {
      if (isSigning) {
        const { rows } = await transaction.query(`select name from storage.objects where ${named}`)
        if (rows.length === 0) return refuse(404, 'Object not found')
        return Response.json({ signedURL: `/object/sign/${bucket}/${key}?token=signed` })
      }
      if (method === 'DELETE') {
        const { prefixes } = JSON.parse(body) as { prefixes: string[] }
        const { rows } = await transaction.query(
          `delete from storage.objects where bucket_id = ${literal(bucket)}
            and name in (${prefixes.map(literal).join(', ')}) returning name`,
        )
        return Response.json(rows)
      }
      const type = headers.get('content-type') ?? ''
      const { rows } = await transaction.query<{ allowed: boolean; fits: boolean }>(
        `select ${literal(type)} = any(allowed_mime_types) as allowed, file_size_limit >= ${bytes.length} as fits
          from storage.buckets where id = ${literal(bucket)}`,
      )
      if (!rows[0]?.allowed) return refuse(415, `mime type ${type} is not supported`)
      if (!rows[0].fits) return refuse(413, 'The object exceeded the maximum allowed size')
      await transaction.query(
        `insert into storage.objects (bucket_id, name, mime_type, bytes) values (${literal(bucket)}, ${literal(key)}, ${literal(type)}, $1)
          on conflict (bucket_id, name) do update set bytes = excluded.bytes, mime_type = excluded.mime_type, updated_at = now()`,
        [bytes],
      )
      return Response.json({ Key: `${bucket}/${key}`, Id: key })
    })
  } catch (thrown) {
    return refuse(403, thrown instanceof Error ? thrown.message : String(thrown))
  }
}
