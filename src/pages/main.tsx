import { firstSettings } from './shell/first-settings.ts'
import './ui/library-parts.css'
import 'overlayscrollbars/overlayscrollbars.css'
import './ui/global.css'
import './ui/library.css'
import { createRoot } from 'react-dom/client'
import { App } from './shell/app.tsx'
import { loadLanguage } from './texts/i18n.tsx'

const root = document.getElementById('root')
if (root) {
  void firstSettings.then(async ({ theme, language }) => {
    createRoot(root).render(<App theme={theme} language={await loadLanguage(language)} />)
  })
}
