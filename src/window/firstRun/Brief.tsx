/*
 * Takes the owner's first request and passes it to run.brief, from the button or the
 * modifier-Enter shortcut. The text lives in useKeptText under 'need' and is cleared only once the
 * brief has gone through, so a failed try leaves it in the field. On mount it also picks up a
 * brief that was begun earlier.
 */
import { useEffect, useEffectEvent } from 'react'
import { Button } from '../ui/buttons/Button'
import { takeLostFocus } from '../ui/overlays/lostFocus'
import { isModEnter } from '../ui/fields/modEnter'
import { TextArea } from '../ui/fields/TextField'
import { Actions, BackButton, Head } from './parts'
import { leadOf } from './talk/talk'
import { useKeptText } from './useKeptText'
import { useOnward } from './useOnward'
import type { Run } from './useRun'

/** Asks what the manager should help with first, and sends it the brief. */
export const Brief = ({ run }: { readonly run: Run }) => {
  const { busy, problem, go } = useOnward()
  const [need, setNeed, clear] = useKeptText('need')
  // True once there is an office or the run is marked new. From then on the way back to the name
  // is gone.
  const isMade = run.office !== undefined || run.isNew
  // Before the business is made, any text that isn't blank will do. Afterwards a lead must be
  // found in the office as well, since there has to be someone to take the brief.
  const canSend = need.trim() !== '' && (!isMade || leadOf(run.office) !== undefined)
  const send = (): void => {
    if (canSend) go(() => run.brief(need).then(clear))
  }
  // Calls run.brief directly rather than send, so canSend doesn't hold it back. As an effect event
  // it reads the current run and text, though the effect below has no dependencies and runs on
  // mount.
  const takeUp = useEffectEvent(() => {
    // The app was ended between sending the brief and noting it.
    if (run.briefedAt) go(() => run.brief(need))
  })
  useEffect(() => takeUp(), [])
  return (
    <>
      <Head
        title="Where do you most need help?"
        line="Your manager will ask a few questions, then get to work."
      />
      <div className="first-fields">
        <TextArea
          ref={takeLostFocus}
          aria-label="What you want help with first"
          placeholder="More bookings on slow weekdays, and someone to keep on top of reviews and follow-ups."
          rows={4}
          value={need}
          onChange={setNeed}
          onKeyDown={press => isModEnter(press) && send()}
        />
      </div>
      <Actions problem={problem}>
        <Button kind="primary" size="large" disabled={!busy && !canSend} busy={busy} onClick={send}>
          {busy ? 'Setting up…' : 'Meet your manager'}
        </Button>
        {run.saved.another && !isMade && <BackButton onClick={() => go(() => run.save({ step: 'name' }))} />}
      </Actions>
    </>
  )
}
