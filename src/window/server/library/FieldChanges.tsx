/*
 * Shows how the role, model and permission mode of an agent's copy differ from the library's
 * version. The rows are built with both sides as text, those without a difference are dropped, and
 * the rest are drawn as old → new.
 */
import { MODE_LABELS } from '../../../shared/permissions/modeLabels'
import type { PermissionMode } from '../../../shared/permissions/permissions'
import type { LibraryUpdate } from '../../../shared/server/teamServer'
import { visibleText } from '../../markdown/visibleText'
import { isLooser } from './looseness'

/** What else than its instructions an agent's update changes. */
export const FieldChanges = ({ update: { mine, theirs } }: { readonly update: LibraryUpdate }) => {
  // A missing value equals an empty one here. A missing mode weighs as acceptEdits in isLooser:
  // from none to auto is 3 > 2, so the row warns, while from auto to plan is 0 > 3 and it doesn't.
  const rows = [
    { label: 'Role', before: mine.role, after: theirs.role },
    // An agent keeps its model when the library names none.
    { label: 'Model', before: mine.model, after: theirs.model ?? mine.model },
    {
      label: 'Permission mode',
      before: modeLabel(mine.permissionMode),
      after: modeLabel(theirs.permissionMode),
      warns: isLooser(mine.permissionMode, theirs.permissionMode),
    },
  ].filter(({ before, after }) => (before ?? '') !== (after ?? ''))
  if (!rows.length) return null
  return (
    <ul className="library-fields">
      {rows.map(({ label, before, after, warns }) => (
        <li key={label} className={warns ? 'library-looser' : undefined}>
          {label}: <del>{visibleText(before || 'default')}</del> → <b>{visibleText(after || 'default')}</b>
          {warns && ' (gives it more freedom)'}
        </li>
      ))}
    </ul>
  )
}

/**
 * Without a mode, or with one that has no entry, this gives undefined, which the row shows as
 * "default".
 */
const modeLabel = (mode: PermissionMode | undefined): string | undefined =>
  MODE_LABELS.find(({ value }) => value === mode)?.label
