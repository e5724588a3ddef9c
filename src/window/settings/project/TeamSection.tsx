/*
 * Shows the team and the roles it could add, and stores each press right away instead of leaving
 * it for Save. A press runs through useAttempt, which gives back the running name and the failure
 * shown at the bottom. Adding a role creates the agent, reads the files again and may then turn
 * review on. A change of review goes through changeReview, which stores it first and then
 * remembers the former values so that Undo can put them back.
 */
import { useState } from 'react'
import type { ProjectPart } from '../../../shared/agents/projectParts'
import { type RoleSuggestion, starterAgent, teamSuggestions } from '../../../shared/agents/teamSuggestions'
import type { AgentFile } from '../../../shared/channels/agents'
import { api } from '../../app/state/api'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { useAttempt } from '../useAttempt'
import type { SectionProps } from './section'
import type { Review } from './useSettingsDraft'

type TeamSectionProps = Pick<SectionProps, 'files' | 'readFiles' | 'saveReview'> & {
  readonly projectId: string
  /**
   * Feeds teamSuggestions together with the files; the parts decide nothing else here.
   */
  readonly parts: readonly ProjectPart[]
  readonly review: Review
}

/** Who is on the team, and the roles it could add. All of it acts at once. */
export const TeamSection = ({ projectId, parts, review, files, readFiles, saveReview }: TeamSectionProps) => {
  // The running value is the name given to attempt, so it tells which row shows "Adding…", while
  // any running attempt disables the Add buttons.
  const { running: adding, note: failure, attempt } = useAttempt()
  /** The last change of who reviews, with how it was before. */
  const [change, setChange] = useState<{ readonly text: string; readonly before: Review }>()

  // Lays the changed field over the current review, so the other field is stored as it was. The
  // change is noted after the save, so a failed save offers no Undo.
  const changeReview = async (next: Partial<Review>, text: string): Promise<void> => {
    await saveReview({ ...review, ...next })
    setChange({ text, before: review })
  }
  const add = ({ starter, extra }: RoleSuggestion): void =>
    void attempt(starter.name, async () => {
      await api.addAgent(projectId, starterAgent(starter))
      // The agent has to exist before the files are read, or its row would still offer to add it.
      await readFiles()
      // Review is switched on for a reviewer role when it was off; a mode already chosen stays as
      // it is.
      if (extra !== 'reviewer' || review.reviewMode !== 'off') return
      await changeReview({ reviewMode: 'agent' }, 'Review turned on: finished cards go to the Reviewer.')
    })
  // Writes the same `agent:` and id form that the rows compare with, so the button gives way to
  // "reviews" once the new review arrives.
  const letReview = ({ id, name }: AgentFile): void =>
    void attempt('', () =>
      changeReview(
        { reviewDefault: `agent:${id}` },
        `${name} reviews finished cards that don't name a reviewer.`,
      ),
    )
  // Puts back both review fields. An agent added in the same step stays on the team.
  const undo = (before: Review): void =>
    void attempt('', async () => {
      await saveReview(before)
      setChange(undefined)
    })

  return (
    <>
      <div className="settings-inline">
        {files.map(({ id, name, role }) => (
          <Chip key={id} data-tip={role || undefined}>
            {name}
          </Chip>
        ))}
      </div>
      <div className="settings-part">
        <h4>Suggested roles</h4>
        <ul className="settings-rows">
          {teamSuggestions(parts, files).map(suggestion => {
            // A row is in one of four states, tested in this order: on the team, free to add,
            // covered by an agent who already reviews, or covered by one who could.
            const { starter, onTeam, usesInstead } = suggestion
            return (
              <li key={starter.name}>
                <span className="clip">{starter.name}</span>
                <span className="clip muted">{starter.role}</span>
                {onTeam ? (
                  <span className="muted">On the team</span>
                ) : !usesInstead ? (
                  <Button
                    size="small"
                    label={`Add ${starter.name}`}
                    disabled={adding !== undefined}
                    onClick={() => add(suggestion)}
                  >
                    {adding === starter.name ? 'Adding…' : '+ Add'}
                  </Button>
                ) : review.reviewDefault === `agent:${usesInstead.id}` ? (
                  <span className="muted">{usesInstead.name} reviews</span>
                ) : (
                  <Button size="small" onClick={() => letReview(usesInstead)}>
                    Use {usesInstead.name} as reviewer
                  </Button>
                )}
              </li>
            )
          })}
        </ul>
      </div>
      {change && (
        <output>
          {change.text}{' '}
          <Button kind="link" onClick={() => undo(change.before)}>
            Undo
          </Button>
        </output>
      )}
      {failure && (
        <p className="field-problem" role="alert">
          {failure.text}
        </p>
      )}
    </>
  )
}
