import { removeOwnerlessRecordings } from './remove-ownerless.ts'

declare const Deno: {
  env: { get(name: string): string | undefined }
  serve(answer: (request: Request) => Promise<Response>): void
}

Deno.serve(async ({ headers }) => {
  const url = Deno.env.get('SUPABASE_URL') ?? ''
  const serviceKey = Deno.env.get('SUPABASE_SERVICE_ROLE_KEY') ?? ''
  if (!serviceKey || headers.get('authorization') !== `Bearer ${serviceKey}`) return new Response(null, { status: 401 })
  return Response.json({ removed: await removeOwnerlessRecordings({ url, serviceKey }) })
})
