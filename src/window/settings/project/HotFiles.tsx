/*
 * Edits a project's list of hot files, one path on each line, and offers often changed files as
 * buttons that append to it. It keeps no state: both ways hand the parent a whole new list.
 */
import type { HotFileSuggestion } from '../../../shared/board/touches'
import { Button } from '../../ui/buttons/Button'
import { LinesField } from '../form/LinesField'

type HotFilesProps = {
  /**
   * Undefined is shown as an empty list.
   */
  readonly files: readonly string[] | undefined
  /**
   * Shown as they come: which files are worth offering is settled by the caller.
   */
  readonly suggestions: readonly HotFileSuggestion[]
  /**
   * Takes the full list, not a change to it. Emptying the field gives undefined instead of an
   * empty list, so the setting is then unset.
   */
  readonly onChange: (files: readonly string[] | undefined) => void
}

/** The files that keep two cards from running at once. */
export const HotFiles = ({ files = [], suggestions, onChange }: HotFilesProps) => (
  <div className="settings-part">
    <LinesField
      label="Hot files"
      className="settings-code"
      rows={4}
      placeholder="src/shared/types.ts"
      lines={files}
      hint={`${
        files.length
          ? 'Package and lock files count too.'
          : 'None yet: only package and lock files are treated as shared.'
      } Files (or folders, ending in /) nearly every change touches. Two cards that both touch one never run at once. One per line.`}
      onChange={lines => onChange(lines.length ? lines : undefined)}
    />
    {suggestions.length > 0 && (
      <div className="settings-inline">
        <span className="muted">Often changed by cards:</span>
        {suggestions.map(({ file, cards }) => (
          <Button
            key={file}
            size="small"
            tip={`Changed by ${cards} cards. Add it as a hot file.`}
            onClick={() => onChange([...files, file])}
          >
            + {file}
          </Button>
        ))}
      </div>
    )}
  </div>
)
