import type { ComponentProps, RefObject } from 'react'
import { useEffect, useLayoutEffect, useRef } from 'react'
import { classes } from '../classes'
import { isFocusLost } from './lostFocus'
import './Leaving.css'

/**
 * A row of a list that `usePresence` draws. It eases in, and while it leaves it takes no input. Who answered it by the
 * keyboard goes on with the row beside it, and hears that one.
 */
export const Leaving = ({ leaving, ...rest }: ComponentProps<'li'> & { readonly leaving: boolean }) => {
  const row = useRef<HTMLLIElement>(null)
  useLayoutEffect(() => (leaving && row.current ? holdHeight(row.current) : undefined), [leaving])
  useFocusPassedOn(row, leaving)
  return <li {...rest} ref={row} className={classes('eased', leaving && 'eased-out')} inert={leaving} />
}

const useFocusPassedOn = (ref: RefObject<HTMLElement | null>, leaving: boolean): void => {
  const isUsed = useRef(false)
  useEffect(() => {
    const row = ref.current
    const come = ({ target }: FocusEvent): void => {
      isUsed.current = target instanceof Element && target.matches(':focus-visible')
    }
    // A pressed button that is disabled, or gone, leaves the focus nowhere.
    const go = ({ relatedTarget }: FocusEvent): void => {
      if (relatedTarget) isUsed.current = false
    }
    row?.addEventListener('focusin', come)
    row?.addEventListener('focusout', go)
    return () => {
      row?.removeEventListener('focusin', come)
      row?.removeEventListener('focusout', go)
    }
  }, [ref])
  useLayoutEffect(() => {
    const row = ref.current
    const passOn = (): void => {
      if (isUsed.current && (isFocusLost() || row?.contains(document.activeElement))) focusBeside(row)
      isUsed.current = false
    }
    // With less motion the row is gone at once.
    return leaving ? undefined : passOn
  }, [ref, leaving])
}

/** The row itself takes the focus, and none of its buttons: the next press does nothing yet. */
const focusBeside = (row: HTMLElement | null): void => {
  const next = [row?.nextElementSibling, row?.previousElementSibling].find(
    (other): other is HTMLElement => other instanceof HTMLElement && !other.inert,
  )
  if (!next) return
  next.tabIndex = -1
  next.focus({ preventScroll: true })
}

/** Notes the height from which the row shrinks. Gives what forgets it, for a row that comes back. */
const holdHeight = ({ style, scrollHeight }: HTMLElement): (() => void) => {
  style.setProperty('--h', `${scrollHeight}px`)
  return () => void style.removeProperty('--h')
}
