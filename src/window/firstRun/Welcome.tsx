/*
 * Opens the setup with a short pitch and one way on, which saves the step 'connect'. The button
 * and a key listener on the window both lead to the same start function, so the keyboard works
 * without focusing the button first.
 */
import { useEffect, useEffectEvent } from 'react'
import { PRODUCT_NAME } from '../../shared/app/brand'
import { Button } from '../ui/buttons/Button'
import { Actions, Head } from './parts'
import { useOnward } from './useOnward'
import type { Run } from './useRun'

/** Says what the app is. Enter goes on from wherever the focus is. */
export const Welcome = ({ run }: { readonly run: Run }) => {
  const { busy, problem, go } = useOnward()
  const start = (): void => go(() => run.save({ step: 'connect' }))
  // The window hears a key after the elements inside it, so an Enter that one of them has already
  // handled with preventDefault is left alone. Being an effect event, this uses the run of the
  // latest render.
  const press = useEffectEvent(({ key, defaultPrevented }: KeyboardEvent) => {
    if (key === 'Enter' && !defaultPrevented) start()
  })
  // The listener is added once on mount and removed with the same function reference, so leaving
  // the screen ends the shortcut and Enter can't restart the step from a later form.
  useEffect(() => {
    const heard = (event: KeyboardEvent): void => press(event)
    window.addEventListener('keydown', heard)
    return () => window.removeEventListener('keydown', heard)
  }, [])
  return (
    <section className="welcome">
      <Wordmark />
      <Head
        title="Your business, run by a team that knows it."
        line={`${PRODUCT_NAME} gives you a manager and a team that work on your AI plan, and bring you only what needs you.`}
      />
      <Actions problem={problem}>
        <Button kind="primary" size="large" busy={busy} onClick={start}>
          Get started
        </Button>
      </Actions>
    </section>
  )
}

/** The product's name, drawn. Its last letter is in two halves. */
const Wordmark = () => (
  <svg className="welcome-mark" viewBox="0 0 104 32" role="img" aria-label={PRODUCT_NAME}>
    <path d="M4 4v25M21 4v25M4 16.5h17M44.5 12.25V29M53 3v26M60 12.25L67 29l7-16.75" />
    <circle cx="36.25" cy="20.6" r="8.25" />
    <path strokeLinecap="butt" d="M89 12.35a8.25 8.25 0 0 0 0 16.5" />
    <path className="welcome-half" strokeLinecap="butt" d="M90.5 12.35a8.25 8.25 0 0 1 0 16.5" />
  </svg>
)
