import { desktopApi } from '../desktop-api.ts'
import { createBrowserPcmPipeline } from './pcm-pipeline.ts'
import {
  type CapturedStream,
  SystemAudioCaptureController,
  type SystemAudioCaptureOptions,
  type SystemAudioPort,
} from './system-audio-capture.ts'

class BrowserSystemAudioStream implements CapturedStream {
  readonly media: MediaStream

  constructor(media: MediaStream) {
    this.media = media
  }

  dropVideoTracks(): void {
    for (const track of this.media.getVideoTracks()) {
      track.stop()
      this.media.removeTrack(track)
    }
  }

  hasAudioTrack(): boolean {
    return this.media.getAudioTracks().length > 0
  }

  stop(): void {
    for (const track of this.media.getTracks()) track.stop()
  }
}

function createBrowserSystemAudioPort(): SystemAudioPort<BrowserSystemAudioStream> {
  return {
    enableLoopback: desktopApi.caption.enableLoopback,
    disableLoopback: desktopApi.caption.disableLoopback,
    getDisplayMedia: async () =>
      new BrowserSystemAudioStream(await navigator.mediaDevices.getDisplayMedia({ video: true, audio: true })),
    createPcmPipeline: ({ media }, onPcm) => createBrowserPcmPipeline(media, onPcm),
  }
}

export function createSystemAudioCaptureController(options: SystemAudioCaptureOptions) {
  return new SystemAudioCaptureController(createBrowserSystemAudioPort(), options)
}
