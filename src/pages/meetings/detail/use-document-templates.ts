import { useEffect, useState } from 'react'
import type { MeetingDocTemplate } from '../../../shared/meetings/documents.ts'
import { desktopApi, whenAnswered } from '../../desktop-api.ts'

export function useDocumentTemplates(): readonly MeetingDocTemplate[] {
  const [templates, setTemplates] = useState<readonly MeetingDocTemplate[]>([])
  useEffect(() => {
    let latest = 0
    const load = () => {
      latest += 1
      const number = latest
      whenAnswered(desktopApi.meetingDocTemplate.getAll(), (loaded) => {
        if (number === latest) setTemplates(loaded)
      })
    }
    load()
    const unsubscribe = desktopApi.app.onDataChanged((event) => {
      if (event.type === 'cloud-sync' && event.entities?.includes('user_templates')) load()
    })
    return () => {
      latest += 1
      unsubscribe()
    }
  }, [])
  return templates
}
