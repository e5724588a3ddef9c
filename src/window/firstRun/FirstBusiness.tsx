/** A new person's business: its name, then what it does, which makes it. */
import { useState } from 'react'
import { Button } from '../ui/buttons/Button'
import { takeLostFocus } from '../ui/overlays/lostFocus'
import { isModEnter } from '../ui/fields/modEnter'
import { TextArea, TextField } from '../ui/fields/TextField'
import { Actions, BackButton, Head } from './parts'
import { useKeptText } from './useKeptText'
import { useOnward } from './useOnward'
import type { Run } from './useRun'

type StepProps = { readonly run: Run }

/**
 * Saves the name and moves on to 'about'. The business itself isn't made until that step is done.
 */
export const BusinessName = ({ run }: StepProps) => {
  // The manager's name has no field here; it is only trimmed and saved again with the business
  // name. When adding is set, the back button becomes Cancel, which marks the run done instead of
  // returning to 'connect'.
  const { name: before = '', managerName = '', adding } = run.saved
  const { busy, problem, go } = useOnward()
  const [name, setName] = useState(before)
  const next = (): void => {
    // Submitting the form can't get past a blank or all-space name, whatever the state of the
    // button.
    if (!name.trim()) return
    go(() => run.save({ step: 'about', name: name.trim(), managerName: managerName.trim() }))
  }
  return (
    <form
      onSubmit={event => {
        // Keeps the browser from submitting the form and reloading the page.
        event.preventDefault()
        next()
      }}
    >
      <Head
        title="What takes most of your time right now?"
        line="If you run more than one business, pick the one you work on most. You can add the others later."
      />
      <div className="first-fields">
        <NameField value={name} placeholder="Its name, e.g. Mango Tuesday" onChange={setName} />
      </div>
      <Actions problem={problem}>
        <Button type="submit" kind="primary" size="large" disabled={!name.trim()} busy={busy}>
          Continue
        </Button>
        {adding ? (
          <BackButton onClick={() => go(() => run.save({ done: true }))}>Cancel</BackButton>
        ) : (
          <BackButton onClick={() => go(() => run.save({ step: 'connect' }))} />
        )}
      </Actions>
    </form>
  )
}

type NameFieldProps = {
  readonly value: string
  readonly placeholder: string
  readonly onChange: (name: string) => void
}

/**
 * Shared with AnotherBusiness, which gives its own placeholder. The ref comes with the field, so
 * both screens treat the focus alike.
 */
export const NameField = (props: NameFieldProps) => (
  <TextField {...props} ref={takeLostFocus} label="What it's called" aria-label="Business name" />
)

export const BusinessAbout = ({ run }: StepProps) => {
  const { name = '', about: before = '' } = run.saved
  const { busy, problem, go } = useOnward()
  // Kept under 'about', with the saved description passed in as the text to begin from.
  const [about, setAbout, clear] = useKeptText('about', before)
  // The order matters. The business is made first because its id is saved with the next step, and
  // the kept text is cleared last, so a failure in either call leaves the description in place for
  // another try. A blank description is allowed.
  const next = (): void =>
    go(async () => {
      const { id } = await run.makeBusiness(name)
      // Clearing briefAt drops the time of any earlier brief. FirstRun looks for a talk as soon as
      // briefAt is set, so an old value would make it do so before this business was briefed.
      await run.save({ step: 'brief', projectId: id, about: about.trim(), briefAt: undefined })
      clear()
    })
  return (
    <>
      <Head
        title={`What does ${name} do?`}
        line="A sentence or two is plenty. Your manager will ask the rest."
      />
      <div className="first-fields">
        <TextArea
          ref={takeLostFocus}
          aria-label="What the business does"
          placeholder="We run a two-chair barbershop in Austin. I do the cutting, the books and the marketing myself."
          rows={4}
          value={about}
          onChange={setAbout}
          onKeyDown={press => isModEnter(press) && next()}
        />
      </div>
      <Actions problem={problem}>
        <Button kind="primary" size="large" busy={busy} onClick={next}>
          {busy ? 'Setting up…' : 'Continue'}
        </Button>
        <BackButton onClick={() => go(() => run.save({ step: 'name' }))} />
      </Actions>
    </>
  )
}
