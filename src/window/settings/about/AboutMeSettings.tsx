/*
 * Edits the profile that agents get to read about the person, and saves it without a save button.
 * Text fields keep raw text in typed and are stored on blur, while answer styles live in profile
 * and are stored on each click. AboutMeSettings waits for the saved profile before it mounts
 * AboutMe, whose state is seeded from it just once. textsOf turns a profile into field texts, and
 * list and lines turn those back into items.
 */
import { useState } from 'react'
import { isCutForAgents, LONG_PROFILE } from '../../../shared/agents/context'
import { type Profile, profileLines } from '../../../shared/agents/profile'
import { api } from '../../app/state/api'
import { useAppAnswer } from '../../app/state/useAnswer'
import { useView } from '../../app/view'
import { askFirst } from '../../ui/overlays/askFirst'
import { Button } from '../../ui/buttons/Button'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import { TextArea, TextField } from '../../ui/fields/TextField'
import type { Saves } from '../app/useSaves'
import { Awaited } from './Awaited'
import './about.css'

/** How answers can be, as everyone is offered it. */
const SUGGESTED = ['Skip basics', 'Explain business impact', 'Show code', 'Short answers']

type AboutMeSettingsProps = Pick<Saves, 'save'>

/** What the person tells their agents about themselves. */
export const AboutMeSettings = ({ save }: AboutMeSettingsProps) => {
  const { value: profile, error } = useAppAnswer(api.getProfile)
  return profile ? <AboutMe saved={profile} save={save} /> : <Awaited error={error} />
}

const AboutMe = ({ saved, save }: AboutMeSettingsProps & { readonly saved: Profile }) => {
  const simple = useView() === 'simple'
  // The profile as last sent to be saved, shown before the answer is in. The screen reads its
  // preferences; the text fields are drawn from typed.
  const [profile, setProfile] = useState(saved)
  // Kept as typed, not as parsed items: parsing on each key would swallow a comma or a space the
  // moment it was entered.
  const [typed, setTyped] = useState(() => textsOf(saved))
  const { preferences = [] } = profile
  // Merges into the latest state, so a change to one field leaves the other two alone.
  const type = (patch: Partial<typeof typed>): void => setTyped(now => ({ ...now, ...patch }))

  // Shows the new profile at once and saves it after. If saving fails, the preferences go back to
  // what they were when this was called, so no style looks chosen that wasn't stored. Resolves to
  // whether it was saved, which clear depends on.
  const store = async (next: Profile): Promise<boolean> => {
    setProfile(next)
    const isSaved = await save(() => api.setProfile(next))
    // Typed text stays, and goes with the next save.
    if (!isSaved) setProfile(now => ({ ...now, preferences }))
    return isSaved
  }
  const role = typed.role.trim()
  // What the fields say now, together with the chosen styles. A blank role is left out altogether
  // instead of being stored as an empty text. "TypeScript, , databases" becomes two items, as
  // blank ones are dropped.
  const whole: Profile = {
    ...(role && { role }),
    preferences,
    expertise: list(typed.expertise),
    facts: lines(typed.facts),
  }
  const storeTyped = (): void => void store(whole)
  // Empties the fields only after the empty profile is saved, so a failed save costs nobody their
  // text. The styles need no such step, as store already sets them.
  const clear = async (): Promise<void> => {
    const question = `Clear everything in ${simple ? 'You' : 'About me'}?`
    if (!(await askFirst({ question, deed: 'Clear all', danger: true }))) return
    if (await store({})) setTyped(textsOf({}))
  }

  // The Focused view doesn't suggest "Show code", but someone who chose it before still sees it,
  // because the buttons also include all chosen preferences.
  const offered = SUGGESTED.filter(style => !simple || style !== 'Show code')
  return (
    <>
      <p className="muted">
        {simple
          ? 'Your manager and team use it when you talk to them, in every business, so answers fit you. Your manager may offer to add things you tell it.'
          : "Agents use it when you're talking to them, in every project, so answers fit you. Leads may offer to add things you tell them."}
      </p>
      <PrefGroup title="Role">
        <TextField
          aria-label="Role"
          placeholder={simple ? 'Owner of a bakery' : 'Computer engineer'}
          value={typed.role}
          onChange={role => type({ role })}
          onBlur={storeTyped}
        />
      </PrefGroup>
      <PrefGroup title="What you know" hint="Separate with commas.">
        <TextField
          aria-label="What you know"
          placeholder={simple ? 'Baking, bookkeeping, hiring' : 'TypeScript, databases'}
          value={typed.expertise}
          onChange={expertise => type({ expertise })}
          onBlur={storeTyped}
        />
      </PrefGroup>
      <PrefGroup title="How you like answers">
        <fieldset className="answer-styles" aria-label="How you like answers">
          {[...new Set([...offered, ...preferences])].map(style => {
            // The buttons are the suggestions followed by any other stored preferences; the Set
            // keeps a style that is in both from appearing twice.
            const chosen = preferences.includes(style)
            const others = preferences.filter(other => other !== style)
            return (
              <button
                key={style}
                type="button"
                className="answer-style"
                aria-pressed={chosen}
                onClick={() =>
                  void store({ ...profile, preferences: chosen ? others : [...preferences, style] })
                }
              >
                {style}
              </button>
            )
          })}
        </fieldset>
      </PrefGroup>
      <PrefGroup title="Other things to know" hint="One per line.">
        <TextArea
          aria-label="Other things to know"
          rows={4}
          value={typed.facts}
          onChange={facts => type({ facts })}
          onBlur={storeTyped}
        />
        {isCutForAgents(profileLines(whole), 'person') && <p>{LONG_PROFILE}</p>}
      </PrefGroup>
      <div>
        <Button kind="danger" onClick={() => void clear()}>
          Clear all
        </Button>
      </div>
    </>
  )
}

/**
 * The defaults let an empty profile give three empty texts, which is how clear resets the fields.
 * The separators must be ones that list and lines split at, or saved items would run together on
 * the next save.
 */
const textsOf = ({ role = '', expertise = [], facts = [] }: Profile) => ({
  role,
  expertise: expertise.join(', '),
  facts: facts.join('\n'),
})

/** The items of a text: commas and line breaks part them. */
const list = (text: string): readonly string[] => trimmed(text.split(/[,\r\n]/))

/**
 * Commas don't part these, so a fact can be a whole sentence.
 */
const lines = (text: string): readonly string[] => trimmed(text.split(/\r?\n/))

/**
 * Trims before it filters, so that an item of only spaces counts as empty and goes too.
 */
const trimmed = (items: readonly string[]): readonly string[] =>
  items.map(item => item.trim()).filter(Boolean)
