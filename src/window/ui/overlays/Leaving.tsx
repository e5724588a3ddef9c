import type { ComponentProps } from 'react'
import { useLayoutEffect, useRef } from 'react'
import { classes } from '../classes'
import './Leaving.css'

/** A row of a list that `usePresence` draws. It eases in, and while it leaves it takes no input. */
export const Leaving = ({ leaving, ...rest }: ComponentProps<'li'> & { readonly leaving: boolean }) => {
  const row = useRef<HTMLLIElement>(null)
  useLayoutEffect(() => (leaving && row.current ? holdHeight(row.current) : undefined), [leaving])
  return <li {...rest} ref={row} className={classes('eased', leaving && 'eased-out')} inert={leaving} />
}

/** Notes the height from which the row shrinks. Gives what forgets it, for a row that comes back. */
const holdHeight = ({ style, scrollHeight }: HTMLElement): (() => void) => {
  style.setProperty('--h', `${scrollHeight}px`)
  return () => void style.removeProperty('--h')
}
