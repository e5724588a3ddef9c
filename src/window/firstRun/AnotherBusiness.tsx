/*
 * Gathers the kind, name and description of a further business on one form and saves them
 * together. Each field starts from what the run has saved and then lives in local state, so
 * nothing typed is stored until the form goes through. The submit button and the modifier-Enter
 * shortcut in the description both end in the same function, which checks the fields, may send the
 * focus back once, and then saves with the step set to 'brief'. The chosen kind also picks the
 * title and the example text.
 */
import { useRef, useState } from 'react'
import { BUSINESS_KINDS, type BusinessKind, managerNameOf } from '../../shared/focused/firstRun'
import { Button } from '../ui/buttons/Button'
import { Chip } from '../ui/signs/Chip'
import { ChoiceButton } from '../ui/fields/ChoiceCard'
import { isModEnter } from '../ui/fields/modEnter'
import { TextArea } from '../ui/fields/TextField'
import { NameField } from './FirstBusiness'
import { Actions, Head } from './parts'
import { useOnward } from './useOnward'
import type { Run } from './useRun'

type Words = { readonly title: string; readonly placeholder: string }

/**
 * Keyed by the whole BusinessKind union, so a kind added there without its words here fails to
 * compile.
 */
const WORDS: Readonly<Record<BusinessKind, Words>> = {
  'A shop or service I run': {
    title: 'A new shop or service',
    placeholder: 'What you sell and to whom. E.g. Hand-lettered signs, sold online to cafés and small shops.',
  },
  'Client work or an agency': {
    title: 'A new client business',
    placeholder:
      'Who the client is and what you do for them. E.g. A dental office in Round Rock: I run their ads and answer their reviews.',
  },
  "A new idea I'm testing": {
    title: 'A new idea',
    placeholder:
      'The idea, and what you want to find out first. E.g. Meal boxes for night-shift nurses. First: would anyone pay for one?',
  },
}

const ANY_KIND: Words = {
  title: 'A new business',
  placeholder:
    'A sentence or two. E.g. A two-chair barbershop in Austin: I do the cutting, the books and the marketing myself.',
}

/** One more business of someone who has one: all about it on one screen. It is made with the manager's brief. */
export const AnotherBusiness = ({ run }: { readonly run: Run }) => {
  const { saved } = run
  const { busy, problem, go } = useOnward()
  // The saved kind counts only if it is still one of the known kinds. An unknown one becomes
  // undefined and gets the ANY_KIND words; looked up in WORDS it would give undefined, and taking
  // a title from that would throw.
  const [kind, setKind] = useState(BUSINESS_KINDS.find(known => known === saved.kind))
  // With a kind already saved the choice starts folded into a chip; without one all the choices
  // are open.
  const [isPicking, setPicking] = useState(!kind)
  const [name, setName] = useState(saved.name ?? '')
  const [about, setAbout] = useState(saved.about ?? '')
  const describing = useRef<HTMLTextAreaElement>(null)
  // A ref, since nothing on screen depends on it. It lasts as long as this screen stays mounted.
  const wasAsked = useRef(false)
  const { title, placeholder } = kind ? WORDS[kind] : ANY_KIND

  const next = (): void => {
    // The button is disabled for a blank name, but the shortcut in the description calls this
    // directly, so the check is needed here too.
    if (!name.trim()) return
    // A missing description is asked for once and then accepted. With the name "Mango" and no
    // description, the first try only moves the focus to the text area; the second saves an empty
    // description and goes on.
    if (!about.trim() && !wasAsked.current) {
      wasAsked.current = true
      return describing.current?.focus()
    }
    // The kind may still be undefined here, as only the name is required.
    go(() => run.save({ step: 'brief', name: name.trim(), about: about.trim(), kind }))
  }
  return (
    <form
      onSubmit={event => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault()
        next()
      }}
    >
      <Head
        title={title}
        line={`${managerNameOf(saved.managerName)} sets up a separate team for this one. Your other businesses carry on as they are.`}
      />
      <div className="first-fields">
        <fieldset className="first-kinds" aria-label="What kind of business">
          {kind && !isPicking ? (
            <Chip data-tip="Change the kind of business" onClick={() => setPicking(true)}>
              {kind} <span className="first-change">Change</span>
            </Chip>
          ) : (
            BUSINESS_KINDS.map(each => (
              <ChoiceButton
                key={each}
                label={each}
                chosen={each === kind}
                onClick={() => {
                  setKind(each)
                  setPicking(false)
                }}
              />
            ))
          )}
        </fieldset>
        <NameField value={name} placeholder="A name, even a working one" onChange={setName} />
        <TextArea
          ref={describing}
          label="What it does"
          aria-label="What the business does"
          placeholder={placeholder}
          value={about}
          onChange={setAbout}
          onKeyDown={press => isModEnter(press) && next()}
        />
      </div>
      <Actions problem={problem}>
        <Button type="submit" kind="primary" size="large" disabled={!name.trim()} busy={busy}>
          Continue
        </Button>
      </Actions>
    </form>
  )
}
