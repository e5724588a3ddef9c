/*
 * Draws one changed file: a wide button with its path that toggles the diff, then its tools, line
 * counts and status letter. It holds no state and calls no git itself; each press goes to a
 * handler from the list.
 */
import { comboText } from '../../../shared/app/keyActions'
import { SYSTEM } from '../../../shared/app/systemWords'
import type { FileChange } from '../../../shared/channels/git'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import { Path } from '../../ui/Path'
import { LineCounts, StatusLetter } from './FileMarks'

type FileRowProps = {
  readonly file: FileChange
  /** Git has something else to do. */
  readonly isBusy: boolean
  /** Whether its diff is folded out; nothing where diffs open elsewhere. */
  readonly isOpen?: boolean | undefined
  readonly onToggle: () => void
  /**
   * Gets true when Alt is held during the click, which asks to show the file in its folder instead
   * of opening it.
   */
  readonly onOpen: (reveal: boolean) => void
  /**
   * A tool is drawn only if its handler is given. The list passes onUnstage for staged files, and
   * onStage with onDiscard for the others.
   */
  readonly onStage?: () => void
  readonly onUnstage?: () => void
  readonly onDiscard?: () => void
}

/** A changed file. A press on it shows its changes. */
export const FileRow = (props: FileRowProps) => {
  // Renamed so that it can be spread into the buttons as their disabled prop. Only the tools that
  // change something in git get it; opening the file and its diff stays possible meanwhile.
  const { file, isBusy: disabled, isOpen, onToggle, onOpen, onStage, onUnstage, onDiscard } = props
  const { path, from, status } = file
  return (
    <div className={classes('changed-file', status === 'D' && 'changed-file-deleted')}>
      <button type="button" aria-expanded={isOpen} onClick={onToggle}>
        <Path path={path} tip={from ? `${path} (from ${from})` : path} />
      </button>
      <span className="changed-file-tools">
        <Button
          icon="file"
          size="small"
          label="Open in the editor"
          tip={`Open in the editor (${comboText('Alt')}-click: show in ${SYSTEM.fileManager})`}
          onClick={click => onOpen(click.altKey)}
        />
        {onDiscard && (
          <Button icon="undo" size="small" label="Discard changes" {...{ disabled }} onClick={onDiscard} />
        )}
        {onStage && <Button icon="plus" size="small" label="Stage" {...{ disabled }} onClick={onStage} />}
        {onUnstage && (
          <Button icon="minus" size="small" label="Unstage" {...{ disabled }} onClick={onUnstage} />
        )}
      </span>
      <LineCounts {...file} />
      <StatusLetter status={status} />
    </div>
  )
}
