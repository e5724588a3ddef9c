/** The sections of "Team and sharing". */
import { useState } from 'react'
import { plural } from '../../../shared/basics/words'
import { SYSTEM } from '../../../shared/app/systemWords'
import type { ProjectSettings } from '../../../shared/app/projectSettings'
import { api } from '../../app/state/api'
import { useAnswer } from '../../app/state/useAnswer'
import { ShareSettings } from '../../server/ShareSettings'
import { Button } from '../../ui/buttons/Button'
import { errorText } from '../../ui/format'
import { SegmentedControl } from '../../ui/fields/SegmentedControl'
import type { SectionProps } from './section'
import { TeamSection } from './TeamSection'

/**
 * The review comes from the draft, so TeamSection also sees choices of reviewer that still wait
 * for Save.
 */
export const Roster = ({ project, draft, files, readFiles, saveReview }: SectionProps) => {
  // Until the answer is here there are no detected parts, and the suggestions rest on the profile
  // alone.
  const detected = useAnswer(api.detectParts, project.id).value?.parts ?? []
  // Profile parts come first and a part named by both counts once: a profile of A and B with
  // detected B and C gives A, B, C.
  const parts = new Set([...(draft.profile?.parts ?? []), ...detected.map(({ id }) => id)])
  return (
    <TeamSection
      projectId={project.id}
      parts={[...parts]}
      review={{ reviewMode: draft.reviewMode, reviewDefault: draft.reviewDefault }}
      {...{ files, readFiles, saveReview }}
    />
  )
}

/**
 * Export and import act at once, outside the draft. Each gives back the text to show, and run puts
 * it in the one note that both share.
 */
export const Agents = ({ project, files, readFiles, leave, onEditAgent }: SectionProps) => {
  const [note, setNote] = useState('')
  const exportTeam = async (): Promise<string> => {
    const count = await api.exportTeam(project.id)
    // A null count leaves the former note standing. Zero is a real count and is reported.
    return count === null ? note : `Exported ${plural(count, 'specialist')}.`
  }
  const importTeam = async (): Promise<string> => {
    const names = await api.importTeam(project.id)
    // Without names nothing was added, so the files aren't read again and the note stays.
    if (!names) return note
    // Read before the note changes, so the list above already has the new agents when the note
    // names them.
    await readFiles()
    return `Added ${names.join(', ')}.`
  }
  // Handles both outcomes in one place, so a failed export or import ends as its error text in the
  // note and not as an unhandled rejection.
  const run = (work: () => Promise<string>): void =>
    void work().then(setNote, (error: unknown) => setNote(errorText(error)))
  return (
    <>
      <ul className="settings-rows">
        {files.map(({ id, name, role }) => (
          <li key={id}>
            <span className="clip">{name}</span>
            <span className="clip muted">{role || 'No role set'}</span>
            {onEditAgent && (
              <Button size="small" label={`Edit ${name}`} onClick={() => leave(() => onEditAgent(id))}>
                Edit
              </Button>
            )}
          </li>
        ))}
      </ul>
      <div className="settings-inline">
        <Button
          tip="Saves the specialists, with their instructions and history, as a .zip another project can import"
          onClick={() => run(exportTeam)}
        >
          Export team
        </Button>
        <Button
          tip="Adds a team pack's specialists to this project. Packs never set permission modes."
          onClick={() => run(importTeam)}
        >
          Import team
        </Button>
        <output>{note}</output>
      </div>
    </>
  )
}

export const Sharing = ({ project }: SectionProps) => <ShareSettings project={project} />

/**
 * The sentence below follows the draft, so it changes with the choice and before anything is
 * saved.
 */
export const Documents = ({ draft, edit }: SectionProps) => (
  <div className="settings-part">
    <SegmentedControl
      label="Documents"
      value={draft.docSharing}
      options={DOC_SHARING}
      onChange={docSharing => edit({ docSharing })}
    />
    <p className="field-note">
      {draft.docSharing === 'workspace'
        ? `New docs here can be read by every project on this ${SYSTEM.computer}.`
        : 'New docs stay in this project.'}{' '}
      Private projects can still read docs other projects share.
    </p>
  </div>
)

/**
 * Typed by the setting itself, so a value that the settings don't know fails to compile.
 */
const DOC_SHARING: readonly { readonly value: ProjectSettings['docSharing']; readonly label: string }[] = [
  { value: 'private', label: 'Private' },
  { value: 'workspace', label: 'Share with workspace' },
]
