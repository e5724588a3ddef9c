/*
 * Offers the two ways of using projects as choice buttons and hands the picked value to the
 * caller, which does the saving and passes in the value to mark as chosen.
 */
import type { Settings } from '../../shared/app/settings'
import { ChoiceButton, ChoiceCards } from '../ui/fields/ChoiceCard'

/**
 * The setting without its empty case, so a pick is always a real answer, while the current value
 * may still be undefined.
 */
type ProjectsAre = NonNullable<Settings['projectsAre']>

export const PROJECTS_QUESTION = 'How will you use projects?'

/**
 * The const assertion keeps each value as its literal type. As plain strings they wouldn't be
 * accepted by onPick.
 */
const CHOICES = [
  {
    value: 'separate-businesses',
    label: 'Each project is its own business or client',
    hint: 'Docs stay private to their project by default.',
  },
  {
    value: 'one-business',
    label: 'Projects are parts of one business',
    hint: 'Docs are shared across projects by default.',
  },
] as const

type ProjectsAreChoiceProps = {
  readonly value: ProjectsAre | undefined
  /** It saves nothing itself. */
  readonly onPick: (value: ProjectsAre) => void
}

/** Whether the projects are one business, which decides for new ones whether they share their documents. */
export const ProjectsAreChoice = ({ value: current, onPick }: ProjectsAreChoiceProps) => (
  <ChoiceCards buttons label={PROJECTS_QUESTION} min={240}>
    {CHOICES.map(({ value, label, hint }) => (
      <ChoiceButton
        key={value}
        {...{ label, hint }}
        chosen={value === current}
        onClick={() => onPick(value)}
      />
    ))}
  </ChoiceCards>
)
