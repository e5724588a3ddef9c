import { useId, useState } from 'react'
import type { ProjectSettings } from '../../../shared/app/projectSettings'
import { plural } from '../../../shared/basics/words'
import {
  CHECK_INS,
  type CheckIn,
  checkInOf,
  checkInSettings,
  freedomOf,
  FREEDOMS,
  freedomSettings,
} from '../../../shared/focused/checkIns'
import { Button } from '../../ui/buttons/Button'
import { takeLostFocus } from '../../ui/overlays/lostFocus'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import { Radio } from '../../ui/fields/Radio'
import { DailyCap } from './limitSections'
import type { SectionProps } from './section'
import './SimpleSettings.css'
import { hiresOf, TeamScreen } from './TeamScreen'

type SimpleSettingsProps = Pick<SectionProps, 'project' | 'draft' | 'edit' | 'files' | 'readFiles'> & {
  /** A limit in dollars would count. Otherwise nothing is asked about money. */
  readonly asksForLimit: boolean
}

/** What the Focused view asks in place of the sections: how the team works with its owner, and who is on it. */
export const SimpleSettings = ({
  project,
  draft,
  edit,
  files,
  readFiles,
  asksForLimit,
}: SimpleSettingsProps) => {
  const [showsTeam, setShowsTeam] = useState(false)
  if (showsTeam) {
    return <TeamScreen {...{ files, readFiles }} projectId={project.id} onBack={() => setShowsTeam(false)} />
  }
  const hires = hiresOf(files).length
  // Without the manager's file among them, they aren't read yet.
  const alone = files.length ? 'Only your manager so far' : 'Your manager'
  return (
    <>
      {asksForLimit && (
        <PrefGroup
          title="How much can the team spend in a day?"
          hint="Once that is used, new work waits for the next day."
        >
          <DailyCap label="Dollars a day" placeholder="No limit" {...{ draft, edit }} />
        </PrefGroup>
      )}
      <Question
        title="How often should the team check in with you?"
        label="How often to check in"
        answers={CHECK_INS}
        chosen={checkInOf(draft)}
        onChoose={checkIn => edit({ checkIn, ...storedFor(checkIn) })}
      />
      <Question
        title="How much can the team do without asking you?"
        label="How much to do without asking"
        answers={FREEDOMS}
        chosen={freedomOf(draft)}
        onChoose={freedom => edit(freedomSettings(freedom, draft))}
      />
      <PrefGroup
        title="Team"
        hint={hires ? `Your manager and ${plural(hires, 'hire')}` : alone}
        aside={
          <Button ref={takeLostFocus} onClick={() => setShowsTeam(true)}>
            Open
          </Button>
        }
      />
    </>
  )
}

/** Asking the owner is what a run does by itself. Where it stops is worked out from the answer when one starts. */
const storedFor = (checkIn: CheckIn): Partial<ProjectSettings> => {
  const { reviewMode, autoApproveTasks } = checkInSettings(checkIn)
  return { reviewMode, autoApproveTasks, autopilotNeeds: undefined }
}

type QuestionProps<Id extends string> = {
  readonly title: string
  /** The spoken name of the answers. */
  readonly label: string
  readonly answers: readonly { readonly id: Id; readonly label: string; readonly hint: string }[]
  readonly chosen: Id
  readonly onChoose: (answer: Id) => void
}

/** Only the chosen answer says what it means, so that the dialog stays short. */
const Question = <Id extends string>({ title, label, answers, chosen, onChoose }: QuestionProps<Id>) => {
  const name = useId()
  return (
    <PrefGroup title={title}>
      <div className="simple-answers" role="radiogroup" aria-label={label}>
        {answers.map(answer => (
          <Radio
            key={answer.id}
            name={name}
            checked={answer.id === chosen}
            onChange={() => onChoose(answer.id)}
          >
            <span className="simple-answer">
              <span className="clip" data-tip={answer.label}>
                {answer.label}
              </span>
              {answer.id === chosen && <span className="setting-hint">{answer.hint}</span>}
            </span>
          </Radio>
        ))}
      </div>
    </PrefGroup>
  )
}
