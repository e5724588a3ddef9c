/*
 * Offers export and sharing for one document and shows how the last export went. The developer
 * view gets a row of tools, and any other view a single export menu; both lead to the same save
 * function, which tracks the running format and the outcome in local state. Sharing goes out
 * through the caller's act instead and leaves that state alone. An export that fails after the
 * component has gone is raised as an app event, as there is no place left here to show it.
 */
import { useEffect, useRef, useState } from 'react'
import type { OfficeAction } from '../../shared/channels/actions'
import type { Note } from '../../shared/documents/notes'
import { SYSTEM } from '../../shared/app/systemWords'
import { raise } from '../app/appEvents'
import { api } from '../app/state/api'
import { useView } from '../app/view'
import { Button } from '../ui/buttons/Button'
import { errorText, savedIn } from '../ui/format'
import { MenuItem } from '../ui/overlays/Menu'
import { MenuButton } from '../ui/buttons/MenuButton'
import type { RowTool } from '../ui/buttons/ToolRow'
import { ToolRow } from '../ui/buttons/ToolRow'
import './DocActions.css'

type Format = 'pdf' | 'docx'

/**
 * The union lets note and act come only together: with both the share tool can be built, and with
 * neither it is left out.
 */
type DocActionsProps = {
  readonly projectId: string
  readonly docId: string
  /** The project that shares it, when it is another one's. */
  readonly sharedBy?: string
} & (Own | { readonly note?: undefined; readonly act?: undefined })

/** Only the project's own documents can be shared. */
type Own = { readonly note: Note; readonly act: (action: OfficeAction) => void }

/** What can be done with a document wherever it is open. */
export const DocActions = ({ projectId, docId, sharedBy, note, act }: DocActionsProps) => {
  const isAdvanced = useView() === 'developer'
  // Holds the format rather than a flag, so that in the tool row only the button of the running
  // export shows as busy. The export menu is told just that something runs.
  const [busy, setBusy] = useState<Format>()
  // A path is there only after a success. The output below takes its failed look from the missing
  // path, so a failure must be told without one.
  const [told, setTold] = useState<{ readonly text: string; readonly path?: string }>()
  // A ref and not state, because save reads it after an await, when its closure would still hold
  // the value from the render that started it.
  const isShown = useRef(true)
  useEffect(
    () => () => {
      // With the empty dependency list this runs when the component is removed, not between
      // renders.
      isShown.current = false
    },
    [],
  )

  // Callers drop the promise with void, so a failed export has to be caught in here. The old
  // outcome is cleared first, lest it stand beside the new attempt.
  const save = async (format: Format): Promise<void> => {
    setTold(undefined)
    setBusy(format)
    try {
      const path = await api.docExport(projectId, docId, format, undefined, sharedBy)
      // An export may end without a path and without an error; then nothing is said.
      if (path) setTold({ text: savedIn(path), path })
    } catch (error) {
      const text = `Couldn't export: ${errorText(error)}`
      setTold({ text })
      // Making the file takes a moment, in which the person may go elsewhere.
      if (!isShown.current) raise('app:refused', text)
    }
    // Reached after success and failure alike, since the catch doesn't throw again. Without it the
    // button would stay busy.
    setBusy(undefined)
  }
  return (
    <>
      {isAdvanced ? (
        <ToolRow
          more="More for this document"
          tools={[
            ...(note ? [shareTool({ note, act })] : []),
            ...FORMATS.map(({ format, button }) => ({
              key: format,
              button: (
                <Button kind="quiet" busy={busy === format} onClick={() => void save(format)}>
                  {button}
                </Button>
              ),
              entry: (
                <MenuItem key={format} onClick={() => void save(format)}>
                  {button}
                </MenuItem>
              ),
            })),
          ]}
        />
      ) : (
        <ExportMenu busy={busy !== undefined} onExport={format => void save(format)} />
      )}
      {told && (
        <output className={told.path ? 'doc-told' : 'doc-told doc-failed'} data-tip={told.path}>
          {told.text}
        </output>
      )}
    </>
  )
}

/**
 * The const assertion keeps each format a literal, which lets it pass as a Format. The menu uses
 * the shorter choice, as its button already says Export.
 */
const FORMATS = [
  { format: 'pdf', button: 'Export PDF', choice: 'PDF' },
  { format: 'docx', button: 'Export Word', choice: 'Word document' },
] as const

/**
 * Builds the toggle between the two visibilities. A note at 'workspace' reads "Make private" and
 * is saved as 'project'; any other reads "Share with workspace" and is saved as 'workspace'.
 */
const shareTool = ({ note: { id, visibility }, act }: Own): RowTool => {
  const isShared = visibility === 'workspace'
  const words = isShared ? 'Make private' : 'Share with workspace'
  const tip = isShared
    ? "Only this project's team can read it"
    : `Every project on this ${SYSTEM.computer} can read it`
  // Sends only the id and the new visibility. The label changes once a note with the new value
  // comes in through the props, as no state is kept here.
  const share = (): void =>
    act({ type: 'note_save', note: { id, visibility: isShared ? 'project' : 'workspace' } })
  return {
    key: 'share',
    button: (
      <Button kind="quiet" tip={tip} onClick={share}>
        {words}
      </Button>
    ),
    entry: (
      <MenuItem key="share" tip={tip} onClick={share}>
        {words}
      </MenuItem>
    ),
  }
}

type ExportMenuProps = { readonly busy: boolean; readonly onExport: (format: Format) => void }

const ExportMenu = ({ busy, onExport }: ExportMenuProps) => (
  <MenuButton
    size="small"
    busy={busy}
    align="end"
    menu={FORMATS.map(({ format, choice }) => (
      <MenuItem key={format} onClick={() => onExport(format)}>
        {choice}
      </MenuItem>
    ))}
  >
    Export
  </MenuButton>
)
