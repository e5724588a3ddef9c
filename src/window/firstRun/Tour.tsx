import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { sameValue } from '../../shared/basics/sameValue'
import { useAppEvent } from '../app/appEvents'
import { remember } from '../app/state/local'
import { Button } from '../ui/buttons/Button'
import { useEscape } from '../ui/overlays/escape'
import { STAYS_INSIDE } from '../ui/overlays/floating'
import { useModal } from '../ui/overlays/modal'
import { TOUR_DONE } from './startTour'
import type { TourStep } from './tourSteps'
import { useSteps } from './tourSteps'
import './Tour.css'

/** Walks the person over the window, one place at a time. A step whose place isn't on screen is passed over. */
export const Tour = () => {
  const steps = useSteps()
  const [current, setCurrent] = useState<number>()
  const finish = (): void => {
    remember(TOUR_DONE, '1')
    setCurrent(undefined)
  }
  const forward = (from: number): void => {
    const next = steps.findIndex((step, at) => at >= from && placeOf(step))
    if (next < 0) finish()
    else setCurrent(next)
  }
  const back = (from: number): void => {
    const next = steps.findLastIndex((step, at) => at <= from && placeOf(step))
    if (next >= 0) setCurrent(next)
  }
  useAppEvent('app:tour', () => forward(0))
  const step = current !== undefined && steps[current]
  return (
    step && (
      <Stop
        {...{ step, steps }}
        onNext={() => forward(current + 1)}
        onBack={() => back(current - 1)}
        onFinish={finish}
      />
    )
  )
}

/** One without a size, such as a row that is empty now, can't be shown. */
const placeOf = ({ target }: TourStep): Element | undefined =>
  [...document.querySelectorAll(`[data-tour="${target}"]`)].find(
    place => place.checkVisibility() && place.getBoundingClientRect().width > 0,
  )

type StopProps = {
  readonly step: TourStep
  readonly steps: readonly TourStep[]
  readonly onNext: () => void
  readonly onBack: () => void
  readonly onFinish: () => void
}

/** It holds the window: a key meant for the tour does nothing else, and what lies beneath takes no press. */
const Stop = ({ step, steps, onNext, onBack, onFinish }: StopProps) => {
  const dialog = useRef<HTMLDialogElement>(null)
  const card = useRef<HTMLDivElement>(null)
  useModal(dialog)
  useEscape(onFinish)
  useKeys(dialog, onNext, onBack)
  const [layout, setLayout] = useState<Layout>()
  const measure = useEffectEvent(() => {
    const found = layoutOf(step, steps, card.current?.offsetHeight ?? 0)
    // What has gone, such as the last thing that needed the owner, can't be told about.
    if (!found) return onNext()
    setLayout(before => (sameValue(before, found) ? before : found))
  })
  useLayoutEffect(() => {
    placeOf(step)?.scrollIntoView({ block: 'nearest' })
    measure()
    const timer = setInterval(() => measure(), FOLLOW_MS)
    const onResize = (): void => measure()
    window.addEventListener('resize', onResize)
    return () => {
      clearInterval(timer)
      window.removeEventListener('resize', onResize)
    }
  }, [step])
  const { number = 0, count = 0 } = layout ?? {}
  return createPortal(
    <dialog {...STAYS_INSIDE} ref={dialog} className="tour" aria-label="Tour" closedby="none" tabIndex={-1}>
      <div className="tour-hole" style={layout?.hole} />
      <div ref={card} className="tour-card" style={layout?.card} aria-live="polite">
        <p className="muted small num">
          {number} of {count}
        </p>
        <h2>{step.title}</h2>
        <p>{step.body}</p>
        <div className="tour-buttons">
          <Button kind="quiet" onClick={onFinish}>
            Skip
          </Button>
          {number > 1 && <Button onClick={onBack}>Back</Button>}
          <Button kind="primary" data-autofocus onClick={onNext}>
            {number === count ? 'Done' : 'Next'}
          </Button>
        </div>
      </div>
    </dialog>,
    document.body,
  )
}

const FOLLOW_MS = 250

/** How far the hole reaches beyond its place, and the card's distances. In pixels, as the width. */
const AROUND = 6
const GAP = 16
const CARD_WIDTH = 320

type Layout = {
  readonly hole: Readonly<Record<'top' | 'left' | 'width' | 'height', number>>
  readonly card: Readonly<Record<'top' | 'left', number>>
  /** The step's place among those that can be shown now, from 1. */
  readonly number: number
  readonly count: number
}

/** The card stands under the place where there is room, and else above it. */
const layoutOf = (step: TourStep, steps: readonly TourStep[], cardHeight: number): Layout | undefined => {
  const place = placeOf(step)?.getBoundingClientRect()
  if (!place) return undefined
  const shown = steps.filter(placeOf)
  const below = place.bottom + GAP
  const fits = below + cardHeight + GAP <= innerHeight
  return {
    hole: {
      top: place.top - AROUND,
      left: place.left - AROUND,
      width: place.width + 2 * AROUND,
      height: place.height + 2 * AROUND,
    },
    card: {
      top: fits ? below : Math.max(GAP, place.top - GAP - cardHeight),
      left: Math.max(GAP, Math.min(place.left, innerWidth - CARD_WIDTH - GAP)),
    },
    number: shown.indexOf(step) + 1,
    count: shown.length,
  }
}

/** Enter on a button is the button's own. */
const useKeys = (
  dialog: { readonly current: HTMLDialogElement | null },
  onNext: () => void,
  onBack: () => void,
): void => {
  const press = useEffectEvent((event: KeyboardEvent) => {
    const { key, target } = event
    const isOurs = target === document.body || (target instanceof Node && dialog.current?.contains(target))
    if (!isOurs || event.isComposing) return
    const onButton = target instanceof Element && target.closest('button') !== null
    if (key === 'ArrowRight' || (key === 'Enter' && !onButton)) onNext()
    else if (key === 'ArrowLeft') onBack()
    else return
    event.preventDefault()
    event.stopPropagation()
  })
  useEffect(() => {
    const heard = (event: KeyboardEvent): void => press(event)
    window.addEventListener('keydown', heard, true)
    return () => window.removeEventListener('keydown', heard, true)
  }, [])
}
