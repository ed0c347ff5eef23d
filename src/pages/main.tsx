import './ui/library-parts.css'
import 'overlayscrollbars/overlayscrollbars.css'
import './ui/global.css'
import './ui/library.css'
import { createRoot } from 'react-dom/client'
import { App } from './shell/app.tsx'

const root = document.getElementById('root')
if (root) createRoot(root).render(<App />)
