import { MODE_LABELS } from '../../../shared/permissions/modeLabels'
import type { PermissionMode } from '../../../shared/permissions/permissions'
import { useShows } from '../../app/view'
import { askFirst } from '../../ui/overlays/askFirst'
import type { Option } from '../../ui/fields/option'
import { Select } from '../../ui/fields/Select'

/** Empty for the project's default. */
export type ModeChoice = PermissionMode | ''

type ModeSelectProps = {
  /** Whose permissions they are. */
  readonly who: string
  /** "mixed" where it stands for several that differ. */
  readonly value: ModeChoice | 'mixed'
  readonly onChange: (mode: ModeChoice) => void
}

/** What a new agent may do without asking. To bypass permissions takes a second yes. */
export const ModeSelect = ({ who, value, onChange }: ModeSelectProps) => {
  const mayBypass = useShows('bypassPermissions')
  const options: readonly Option<ModeChoice | 'mixed'>[] = [
    ...(value === 'mixed' ? [{ value, label: 'Mixed', disabled: true }] : []),
    { value: '', label: 'Project default' },
    ...MODE_LABELS.filter(mode => mayBypass || mode.value !== 'bypassPermissions'),
  ]
  const choose = async (mode: ModeChoice | 'mixed'): Promise<void> => {
    if (mode !== 'mixed' && (mode !== 'bypassPermissions' || (await confirmBypass(who)))) onChange(mode)
  }
  return (
    <Select
      quiet
      className="suggestion-mode"
      aria-label={`Permissions for ${who}`}
      {...{ value, options }}
      onChange={mode => void choose(mode)}
    />
  )
}

/** Asks whether those who are about to join may do everything unasked. */
export const confirmBypass = (who: string, deed = 'Bypass permissions'): Promise<boolean> =>
  askFirst({
    question: `Bypass permissions for ${who}?`,
    text: 'They will run shell commands, edit and delete files, and use every tool without asking you first. Use this only in a folder you trust.',
    deed,
    danger: true,
  })
