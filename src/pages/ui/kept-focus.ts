/** What can take the focus, for who works with the keyboard. */
const CONTROLS = 'button, a[href], input, textarea, select, [tabindex]:not([tabindex="-1"])'
/** Places that a screen reader names when they get the focus themselves. */
const NAMED_PLACES = '[role=tabpanel], section[aria-label], section[aria-labelledby]'
/** For what moves the focus itself, after its own drawing. */
const PATIENCE_MS = 100

/** The way up from a control, with the place of each element among its neighbours. */
type Way = { parent: Element; place: number }[]

/**
 * Browsers drop the focus when its element goes, and whoever works with the keyboard or hears the page starts at its top
 * again. Here it goes to what took the element's place, else to the nearest heading or region around it. A button that
 * is disabled while it works loses the keyboard too, and gets it back.
 */
export function keepFocus(page: Document): () => void {
  let last: Element | null = null
  let way: Way = []
  /** Where the focus was before a dialog or menu had it. */
  let wayBelow: Way = []
  let timer: number | undefined
  /** Had the focus when it was disabled. */
  let resting: HTMLElement | null = null

  const remember = ({ target }: FocusEvent) => {
    if (!(target instanceof Element) || target === page.body) return
    const isAbove = target.closest('[role=dialog], [role=menu], [role=listbox]') !== null
    resting = null
    last = target
    way = wayUp(target)
    if (!isAbove) wayBelow = way
  }
  const look = () => {
    timer = undefined
    if (!last || last.isConnected || page.activeElement !== page.body || !page.hasFocus()) return
    const next = whatTookThePlace(way) ?? whatTookThePlace(wayBelow)
    if (!next) return
    if (!next.matches(CONTROLS)) next.setAttribute('tabindex', '-1')
    next.focus({ preventScroll: true })
  }
  const wake = () => {
    const { activeElement } = page
    if (activeElement instanceof HTMLElement && activeElement.matches(':disabled:focus-visible')) {
      resting = activeElement
    } else if (activeElement === page.body && resting && !resting.matches(':disabled')) {
      if (resting.isConnected) resting.focus({ preventScroll: true })
      resting = null
    }
  }
  // Whoever clicks elsewhere meanwhile is no longer there.
  const leave = () => {
    resting = null
  }
  const observer = new MutationObserver(() => {
    wake()
    if (last && !last.isConnected && page.activeElement === page.body) timer ??= window.setTimeout(look, PATIENCE_MS)
  })
  page.addEventListener('focusin', remember)
  page.addEventListener('pointerdown', leave)
  observer.observe(page.body, { childList: true, subtree: true, attributeFilter: ['disabled'] })
  return () => {
    page.removeEventListener('focusin', remember)
    page.removeEventListener('pointerdown', leave)
    observer.disconnect()
    window.clearTimeout(timer)
  }
}

function wayUp(target: Element): Way {
  const way: Way = []
  for (let child = target; child.parentElement; child = child.parentElement) {
    way.push({ parent: child.parentElement, place: [...child.parentElement.children].indexOf(child) })
  }
  return way
}

function whatTookThePlace(way: Way): HTMLElement | undefined {
  for (const { parent, place } of way) {
    if (!parent.isConnected) continue
    if (parent === parent.ownerDocument.body) return undefined
    // A whole view was exchanged.
    const heading = parent.querySelector<HTMLElement>('h1')
    if (heading) return heading
    const { children } = parent
    const near = [children[place], ...[...children].slice(place + 1), ...[...children].slice(0, place).reverse()]
    const control = near.map((child) => child && firstControl(child)).find(Boolean)
    if (control) return control
    if (parent.matches(NAMED_PLACES)) return parent as HTMLElement
  }
  return undefined
}

function firstControl(place: Element): HTMLElement | undefined {
  const candidates = [...(place.matches(CONTROLS) ? [place] : []), ...place.querySelectorAll(CONTROLS)]
  return candidates.find(
    (control): control is HTMLElement =>
      control instanceof HTMLElement && !control.matches(':disabled') && control.checkVisibility(),
  )
}
