import { removeOwnerlessRecordings } from './remove-ownerless.ts'

declare const Deno: {
  env: { get(name: string): string | undefined }
  serve(answer: () => Promise<Response>): void
}

Deno.serve(async () => {
  const url = Deno.env.get('SUPABASE_URL') ?? ''
  const serviceKey = Deno.env.get('SUPABASE_SERVICE_ROLE_KEY') ?? ''
  return Response.json({ removed: await removeOwnerlessRecordings({ url, serviceKey }) })
})
