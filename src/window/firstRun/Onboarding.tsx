/*
 * Asks up to two questions in dialogs that only an answer takes away. No step is kept here: each
 * answer is saved to the settings, and the changed settings decide whether the next question, or
 * nothing, is shown. Both questions save through the same hook, which also supplies the message
 * for a failed save.
 */
import type { ReactNode } from 'react'
import type { Settings } from '../../shared/app/settings'
import type { View } from '../../shared/app/view'
import { APP_VIEWS, VIEW_LABEL, VIEW_TAGLINE, viewOf } from '../../shared/app/view'
import { api } from '../app/state/api'
import { useAttempt } from '../settings/useAttempt'
import { useSettings } from '../settings/useSettings'
import { Button } from '../ui/buttons/Button'
import { ChoiceButton, ChoiceCards } from '../ui/fields/ChoiceCard'
import { Modal } from '../ui/overlays/Dialog'
import { PROJECTS_QUESTION, ProjectsAreChoice } from './ProjectsAreChoice'
import './Onboarding.css'

/**
 * The two questions for someone whose saved settings lack their answers: which view to work in, then how projects
 * will be used. What shows follows the settings, so an answer that is given elsewhere closes the question here.
 */
export const Onboarding = () => {
  const settings = useSettings()
  // Nothing is asked until the settings have loaded.
  if (!settings) return null
  const { viewAsked, projectsAre, projectsAreAsked } = settings
  // This closes both questions, not just the second. With projectsAre set and viewAsked missing,
  // the view question isn't shown either.
  if (projectsAre || projectsAreAsked) return null
  return viewAsked ? <ProjectsAreStep settings={settings} /> : <ViewStep settings={settings} />
}

type StepProps = { readonly settings: Settings }

const ViewStep = ({ settings }: StepProps) => (
  <OpenQuestion
    title="How do you want to work?"
    text="Same projects and cards in both. Switch any time in Settings."
  >
    <ViewChoice settings={settings} />
  </OpenQuestion>
)

const ViewChoice = ({ settings }: StepProps) => {
  const { save, problem } = useSave(settings)
  // The rest of settings.view is spread in first because the save replaces view as a whole; with
  // the mode alone its other fields would be lost.
  const pick = (mode: View): void => save({ view: { ...settings.view, mode }, viewAsked: true })
  return (
    <>
      <ChoiceCards buttons label="View" min={180}>
        {APP_VIEWS.map(view => (
          <ChoiceButton
            key={view}
            label={VIEW_LABEL[view]}
            hint={VIEW_TAGLINE[view]}
            chosen={view === viewOf(settings)}
            onClick={() => pick(view)}
          />
        ))}
      </ChoiceCards>
      {problem}
    </>
  )
}

/**
 * No choice is marked, as this step shows only while projectsAre has no value. "Decide later"
 * saves just the flag, which closes the question and leaves projectsAre unset.
 */
const ProjectsAreStep = ({ settings }: StepProps) => {
  const { save, problem } = useSave(settings)
  return (
    <OpenQuestion title={PROJECTS_QUESTION} text="You can change this for any project later in its settings.">
      <ProjectsAreChoice
        value={undefined}
        onPick={projectsAre => save({ projectsAre, projectsAreAsked: true })}
      />
      {problem}
      <Button
        kind="quiet-link"
        className="onboarding-later"
        tip="New projects keep their docs private until you choose"
        onClick={() => save({ projectsAreAsked: true })}
      >
        Decide later
      </Button>
    </OpenQuestion>
  )
}

/** Saves an answer over the settings, and says why it couldn't be. */
const useSave = (settings: Settings) => {
  // The note from the last attempt becomes the problem text, so both questions show a failure in
  // the same way.
  const { note, attempt } = useAttempt()
  return {
    problem: note && (
      <p className="field-problem" role="alert">
        {note.text}
      </p>
    ),
    // The whole settings object is sent, with the answer laid over the settings of the latest
    // render. Fields that the answer doesn't name go back as they were in that render. The promise
    // is dropped on purpose, since the outcome shows through the note.
    save: (answer: Partial<Settings>): void =>
      void attempt('Saving…', () => api.setSettings({ ...settings, ...answer })),
  }
}

type OpenQuestionProps = {
  readonly title: string
  readonly text: string
  readonly children: ReactNode
}

/** Only an answer closes it. */
const OpenQuestion = ({ title, text, children }: OpenQuestionProps) => (
  <Modal label={title} className="onboarding" onClose={stay}>
    <h2>{title}</h2>
    {children}
    <p className="muted">{text}</p>
  </Modal>
)

/**
 * Handed to Modal as its onClose, so a request to close changes nothing. The dialog goes when the
 * settings no longer call for it.
 */
const stay = (): void => {}
