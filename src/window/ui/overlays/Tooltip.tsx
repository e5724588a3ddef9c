import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import './Popover.css'
import './Tooltip.css'

type Tip = {
  readonly owner: HTMLElement
  readonly text: string
}

/** How long the pointer rests on something before its tooltip shows, in milliseconds. */
const REST = 450

/**
 * The tooltips of the whole window, shown one at a time. An element gets one by `data-tip`; a name of the
 * class "clip", or the text of a field, shows whole by itself where it is cut. Mounted once.
 */
export const Tooltips = () => {
  const [tip, setTip] = useState<Tip>()
  useEffect(() => watchForTips(setTip), [])
  return tip && <FloatingTooltip {...tip} />
}

const FloatingTooltip = ({ owner, text }: Tip) => {
  const ref = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => (ref.current ? attach(ref.current, owner) : undefined), [owner])
  return (
    <div ref={ref} popover="manual" role="tooltip" className="floating tooltip">
      <TooltipText>{text}</TooltipText>
    </div>
  )
}

/** Shows a tooltip at its owner, and has screen readers say it with the owner. */
const attach = (tooltip: HTMLElement, owner: HTMLElement): (() => void) | undefined => {
  tooltip.showPopover({ source: owner })
  if (owner.hasAttribute('aria-describedby')) return
  owner.ariaDescribedByElements = [tooltip]
  return () => {
    owner.ariaDescribedByElements = null
  }
}

/** A shortcut in brackets at the end, as in "Close (Esc)". */
const SHORTCUT = / \((Esc|F\d+|[⌘⌃⌥⇧].*|\w+\+.*)\)$/

/** The words of a tooltip. A shortcut at their end is quieter and needs no brackets. */
export const TooltipText = ({ children: text }: { readonly children: string }) => {
  const shortcut = SHORTCUT.exec(text)
  if (!shortcut) return text
  return (
    <>
      {text.slice(0, shortcut.index)}
      <span className="tooltip-keys">{shortcut[1]}</span>
    </>
  )
}

/** Tells which tooltip should show now, if any. */
const watchForTips = (show: (tip: Tip | undefined) => void): (() => void) => {
  let owner: HTMLElement | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  const hide = (): void => {
    clearTimeout(timer)
    show(undefined)
  }
  const turnTo = (tip: Tip | undefined): void => {
    if (tip?.owner === owner) return
    owner = tip?.owner
    hide()
    if (tip) timer = setTimeout(() => show(tip), REST)
  }
  const hover = ({ target }: Event): void => turnTo(tipAt(target))
  // What the app puts the person into counts as focus-visible too, and there a tooltip is in the way.
  let goesByKeys = false
  const focus = ({ target }: Event): void => {
    if (goesByKeys && target instanceof Element && target.matches(':focus-visible')) turnTo(tipAt(target))
  }
  const over = new AbortController()
  const { signal } = over
  document.addEventListener('pointerover', hover, { signal })
  document.addEventListener('focusin', focus, { signal })
  document.documentElement.addEventListener('pointerleave', () => turnTo(undefined), { signal })
  // Whatever the person does next, they have read it. It comes back when they return to its owner.
  const acted = (deed: Event): void => {
    goesByKeys = deed instanceof KeyboardEvent && MOVES_FOCUS.test(deed.key)
    hide()
  }
  for (const action of ['pointerdown', 'keydown', 'wheel', 'dragstart']) {
    document.addEventListener(action, acted, { capture: true, passive: true, signal })
  }
  return () => {
    hide()
    over.abort()
  }
}

/** The keys by which the person goes from one thing to the next. */
const MOVES_FOCUS = /^(?:Tab|Arrow|Home|End)/

/** A field is left alone while the person is in it. */
const MAY_HAVE_TIP = '[data-tip], .clip, input[type=text]:not(:focus)'

/** The tooltip of the element itself, or of the nearest one around it that has something to say. */
const tipAt = (target: EventTarget | null): Tip | undefined => {
  let owner = target instanceof Element ? target.closest<HTMLElement>(MAY_HAVE_TIP) : null
  while (owner) {
    const text = textOf(owner)
    if (text) return { owner, text }
    owner = owner.parentElement?.closest<HTMLElement>(MAY_HAVE_TIP) ?? null
  }
  return undefined
}

const textOf = (owner: HTMLElement): string | undefined => {
  if (owner.dataset.tip) return owner.dataset.tip
  if (owner.scrollWidth <= owner.clientWidth) return undefined
  // A hover card says it whole, and the tooltip would lie over that.
  if (owner.closest('[data-has-card]')) return undefined
  return owner instanceof HTMLInputElement ? owner.value : owner.textContent
}
