import type { MouseEvent } from 'react'
import type { ProjectShare } from '../../../shared/app/projects'
import { useAppEvent } from '../../app/appEvents'
import { atFirstUse } from '../../app/atFirstUse'
import { useStable } from '../../app/state/stable'
import { useLive } from '../../app/state/useLive'
import { OtherVersion, useOtherVersion } from '../files/OtherVersion'
import { withCombo } from '../../settings/keys'
import { Banner } from '../../ui/Banner'
import { Button } from '../../ui/buttons/Button'
import { Checkbox } from '../../ui/fields/Checkbox'
import { Path } from '../../ui/Path'
import type { EditorDoc } from './documents'
import { editDoc, isUnsaved, loadDoc, reloadDoc, saveDoc, useDoc } from './documents'
import { useWrap } from './editorChoices'
import { LanguageServer } from './LanguageServer'
import type { EditorTab } from './tabs'

const LOADING = <p className="ed-note">Loading…</p>

const CodeArea = atFirstUse(async () => (await import('./CodeArea')).CodeArea, LOADING)

/** Agents, merges and other programs change files while they show. */
const READ_EVERY_MS = 3000

type FileTabProps = {
  readonly projectId: string
  readonly tab: EditorTab
  readonly share: ProjectShare | undefined
}

/** One file of the project, to read and to edit. */
export const FileTab = ({ projectId, tab, share }: FileTabProps) => {
  const { path, line, nonce } = tab
  const doc = useDoc(projectId, path)
  const other = useOtherVersion(projectId, path, nonce)
  const [wrap, setWrap] = useWrap()
  const read = useStable((id: string) => loadDoc(id, path).then(() => nonce))
  // A line was named in the newest text, so the editor waits for that before it goes there.
  const { value: readFor, refresh } = useLive(read, projectId, { everyMs: READ_EVERY_MS, renewal: nonce })
  useAppEvent('app:repo-changed', () => void refresh())
  const save = (): void => void saveDoc(projectId, path)
  const unsaved = isUnsaved(doc)
  const canEdit = doc?.file && !doc.file.binary && !doc.file.tooLarge
  return (
    <>
      <header className="ed-bar">
        <Path path={path} mono />
        <LanguageServer path={path} />
        {unsaved && <span className="ed-unsaved">Unsaved</span>}
        <Checkbox checked={wrap} onChange={setWrap} tip="Wrap long lines">
          Wrap
        </Checkbox>
        <Button tip={withCombo('Save', 'Mod+S')} disabled={!unsaved} onClick={inEditor(save)}>
          Save
        </Button>
      </header>
      <Troubles
        doc={doc}
        onReload={() => void reloadDoc(projectId, path)}
        onKeep={() => void saveDoc(projectId, path, 'keep mine')}
      />
      {other && <OtherVersion other={other} />}
      {canEdit ? (
        <CodeArea
          {...{ projectId, path, wrap, share }}
          text={doc.text}
          line={line}
          nonce={readFor === nonce ? nonce : undefined}
          onChange={text => editDoc(projectId, path, text)}
          onSave={save}
        />
      ) : (
        !other?.isNew && <Instead doc={doc} />
      )}
    </>
  )
}

/** For a button that goes away once it is pressed: the next shortcut still means the editor, not the project. */
const inEditor =
  (act: () => void) =>
  (press: MouseEvent): void => {
    press.currentTarget.closest<HTMLElement>('.ed, dialog')?.focus()
    act()
  }

type TroublesProps = {
  readonly doc: EditorDoc | undefined
  readonly onReload: () => void
  readonly onKeep: () => void
}

/** What keeps a text from being saved. The text stays below it. */
export const Troubles = ({ doc, onReload, onKeep }: TroublesProps) => (
  <>
    {doc?.conflict && (
      <Banner
        tone="warn"
        actions={
          <>
            <Button onClick={inEditor(onReload)}>Reload theirs</Button>
            <Button onClick={inEditor(onKeep)}>Keep mine</Button>
          </>
        }
      >
        This file changed on disk since you opened it.
      </Banner>
    )}
    {doc?.file && doc.error && <Banner tone="danger">{doc.error}</Banner>}
  </>
)

/** Why there is nothing to edit. */
const Instead = ({ doc }: { readonly doc: EditorDoc | undefined }) => {
  if (doc?.error) return <p className="ed-note ed-error">{doc.error}</p>
  if (doc?.file?.binary) return <p className="ed-note">Binary file. Nothing to edit here.</p>
  if (doc?.file?.tooLarge) return <p className="ed-note">Over 2 MB, too big for this editor.</p>
  return LOADING
}
