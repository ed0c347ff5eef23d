import { chromium, type Page } from 'playwright-core'
import { chromiumPath } from './chromium-path.ts'

export interface VoiceService {
  /** What the program sent on the data channel, as types of events. */
  events(): Promise<string[]>
  /** The credentials and models that the program came with. */
  calls: { authorization: string | undefined; model: string | null }[]
  /** Answers the next calls with this status in place of a conversation. */
  refusal: number | undefined
  /** Whether the program's microphone can be heard. */
  hears(): Promise<boolean>
  say(...events: Record<string, unknown>[]): Promise<void>
  hangUp(): Promise<void>
  stop(): Promise<void>
}

interface Line {
  connection: RTCPeerConnection
  channel?: RTCDataChannel
  received: string[]
}
declare const line: Line

/** Takes the place of the realtime voice service for one page: the other end of its media connection is real. */
export async function startVoiceService(page: Page): Promise<VoiceService> {
  const browser = await chromium.launch({
    executablePath: chromiumPath(),
    chromiumSandbox: false,
    // Other machines must not learn the address; here it is the way to each other.
    args: ['--disable-features=WebRtcHideLocalIpsWithMdns', '--autoplay-policy=no-user-gesture-required'],
  })
  const peer = await browser.newPage()
  const service: VoiceService = {
    calls: [],
    refusal: undefined,
    events: () => peer.evaluate(() => line.received),
    hears: () =>
      peer.evaluate(async () => {
        const reports = [...(await line.connection.getStats()).values()]
        return reports.some(({ type, totalAudioEnergy }) => type === 'inbound-rtp' && totalAudioEnergy > 0)
      }),
    say: (...events) =>
      peer.evaluate((list) => {
        for (const event of list) line.channel?.send(JSON.stringify(event))
      }, events),
    hangUp: () => peer.evaluate(() => line.connection.close()),
    stop: () => browser.close(),
  }
  await page.route('**/v1/realtime/calls?*', async (route) => {
    const request = route.request()
    const { authorization } = request.headers()
    service.calls.push({ authorization, model: new URL(request.url()).searchParams.get('model') })
    const status = service.refusal ?? 201
    const body = service.refusal ? 'expired' : await peer.evaluate(answerCall, request.postData() ?? '')
    await route.fulfill({ status, body, headers: { 'access-control-allow-origin': '*' } })
  })
  return service
}

/** Runs in the other page. */
async function answerCall(sdp: string): Promise<string> {
  const connection = new RTCPeerConnection()
  const received: string[] = []
  const answered: Line = { connection, received }
  Object.assign(globalThis, { line: answered })
  connection.ondatachannel = ({ channel }) => {
    answered.channel = channel
    channel.onmessage = ({ data }) => received.push(JSON.parse(data).type)
  }
  // Sound that nobody plays is never decoded.
  connection.ontrack = ({ streams }) => {
    Object.assign(new Audio(), { srcObject: streams[0], autoplay: true })
  }
  const context = new AudioContext()
  const tone = context.createOscillator()
  const voice = context.createMediaStreamDestination()
  tone.connect(voice)
  tone.start()
  for (const track of voice.stream.getTracks()) connection.addTrack(track, voice.stream)
  await connection.setRemoteDescription({ type: 'offer', sdp })
  await connection.setLocalDescription(await connection.createAnswer())
  while (connection.iceGatheringState !== 'complete') await new Promise((resolve) => setTimeout(resolve, 10))
  return connection.localDescription?.sdp ?? ''
}
