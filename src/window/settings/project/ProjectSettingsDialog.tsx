/*
 * Shows a project's name and settings as a draft and writes them on Save. The settings and the
 * agents' files are loaded first, and nothing is drawn until both are known. Then the view decides
 * the body: a few questions in the simple one, otherwise grouped sections with a search. Both
 * bodies get the same draft and edit function, so one save serves either. Saving checks the name,
 * renames, stores the settings, sees to the work branch and then announces that the repo changed,
 * in that order.
 */
import { useEffect, useRef, useState } from 'react'
import { DATA_FOLDER } from '../../../shared/app/brand'
import type { Project } from '../../../shared/app/projects'
import { PROJECT_SETTINGS_GROUPS, showsProjectSetting } from '../../../shared/app/view'
import type { AgentFile } from '../../../shared/channels/agents'
import { api } from '../../app/state/api'
import type { OfficeState } from '../../app/state/officeState'
import { useSame } from '../../app/state/stable'
import { useView } from '../../app/view'
import { repoChanged } from '../../code/useRepoState'
import { WorkspaceRulesNote } from '../../server/workspace/WorkspaceRulesNote'
import { Button } from '../../ui/buttons/Button'
import { useEscape } from '../../ui/overlays/escape'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import { SearchField, TextField } from '../../ui/fields/TextField'
import { confirmRemoveProject } from '../confirmRemoveProject'
import { DraftDialog } from '../form/DraftDialog'
import { UntrustedFolder } from '../form/UntrustedFolder'
import { useDialogDraft } from '../form/useDialogDraft'
import './ProjectSettings.css'
import type { SectionProps } from './section'
import { SECTIONS } from './sections'
import { SimpleSettings } from './SimpleSettings'
import { useSectionSearch } from './useSectionSearch'
import { useSettingsDraft } from './useSettingsDraft'

type ProjectSettingsDialogProps = {
  readonly project: Project
  readonly office: OfficeState
  /** The section to open at. */
  readonly section?: string | undefined
  readonly onClose: () => void
  /**
   * Handed to the form's close once the removal is confirmed; leaving the dialog otherwise doesn't
   * use it.
   */
  readonly onRemoved?: () => void
  /** Opens an agent's own settings. */
  readonly onEditAgent: ((agentId: string) => void) | undefined
}

/** A project's name and settings. Most edits wait for Save. */
export const ProjectSettingsDialog = ({
  onClose,
  onRemoved,
  onEditAgent,
  ...props
}: ProjectSettingsDialogProps) => {
  // It stays with the project that it was opened for.
  const { project, office } = useSame(
    props,
    (kept, now) =>
      kept.project.id !== now.project.id || (kept.project === now.project && kept.office === now.office),
  )
  const isFocused = useView() === 'simple'
  const [name, setName] = useState(project.name)
  const settings = useSettingsDraft(project.id, office.settingsRev)
  // The number of agents serves as the revision, so the files are read again when an agent is
  // added or removed.
  const [files, readFiles] = useAgentFiles(project.id, office.agents.length)
  // Compared without outer spaces: " Shop " for Shop is no rename. A blank name isn't one either,
  // so clearing the field alone doesn't make the draft unsaved.
  const isRenamed = name.trim() !== '' && name.trim() !== project.name

  // Each step waits for the one before, and a failure stops the rest. A refused rename thus leaves
  // the settings unsaved.
  const save = async (): Promise<void> => {
    if (!settings) return
    // Checked before the first write, so a blank name saves nothing at all.
    if (!name.trim()) throw new Error(`A ${isFocused ? 'business' : 'project'} needs a name.`)
    if (isRenamed) await api.renameProject(project.id, name)
    await settings.save()
    const { workBranch } = settings.draft
    // Runs after the settings are stored, and only when the draft names a work branch.
    if (workBranch) await api.ensureWorkBranch(project.id, workBranch)
    repoChanged()
  }
  const form = useDialogDraft({ isUnsaved: isRenamed || settings?.isEdited === true, save, onClose })
  // A failed first read of the files gives an empty list, not undefined, so it doesn't keep the
  // dialog from opening.
  const isKnown = settings !== undefined && files !== undefined
  // While nothing is drawn, Escape has to be heard here so that the person can still leave. The
  // call stands above the early return because hooks must run in each render.
  useEscape(form.leave, !isKnown)
  // What came later would push the rest of the dialog down, under the first press.
  if (!isKnown) return null

  const remove = async (): Promise<void> => {
    // Closes through the form, not through leave, which is the way out that Escape uses above.
    if (await confirmRemoveProject(project)) form.close(onRemoved)
  }
  const { draft, edit, saveReview } = settings
  const { leave } = form
  return (
    <DraftDialog
      title={`${project.name} settings`}
      draft={form}
      className="project-settings"
      aside={
        <Button kind="danger" tip="Its folder and team files stay on disk" onClick={() => void remove()}>
          Remove from app
        </Button>
      }
    >
      <TextField
        label={isFocused ? 'Business name' : 'Project name'}
        value={name}
        data-tip="The name shown in the app. The folder keeps its name."
        onChange={setName}
        onKeyDown={press => press.key === 'Enter' && press.preventDefault()}
      />
      <WorkspaceRulesNote projectId={project.id} />
      {isFocused ? (
        <SimpleSettings
          {...{ project, draft, edit, files, readFiles }}
          asksForLimit={office.dailyBudget !== undefined}
        />
      ) : (
        <Sections
          {...{ project, office, draft, edit, saveReview, files, readFiles, leave, onEditAgent }}
          focus={props.section}
        />
      )}
    </DraftDialog>
  )
}

/**
 * A project's agents as their files have them, once those are read, and the way to read them again. They are when
 * `revision` is another.
 */
const useAgentFiles = (
  projectId: string,
  revision: number,
): readonly [readonly AgentFile[] | undefined, () => Promise<void>] => {
  // Undefined means not read yet, which the dialog waits on; an empty list counts as read.
  const [files, setFiles] = useState<readonly AgentFile[]>()
  useEffect(() => {
    // The other sections need no agents.
    api.listAgentFiles(projectId).then(setFiles, () => setFiles((known = []) => known))
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- the revision only says when to read again
  }, [projectId, revision])
  // Unlike the read in the effect, this one passes a failure on, so the caller decides whether it
  // matters.
  return [files, async () => setFiles(await api.listAgentFiles(projectId))]
}

/** The Advanced view's sections, with the search over them. */
const Sections = ({ focus, ...parts }: SectionProps & { readonly focus: string | undefined }) => {
  const [query, setQuery] = useState('')
  const body = useRef<HTMLDivElement>(null)
  // Without a search this is empty and everything shows. Otherwise it holds the sections that
  // match. The rest are hidden, not unmounted, so what was begun in them stays.
  const found = useSectionSearch(body, query)
  useEffect(() => {
    // The name goes into a selector, where a quote or bracket in it would break the query without
    // the escape. An unknown section scrolls nowhere.
    const section = focus && body.current?.querySelector(`[data-section="${CSS.escape(focus)}"]`)
    if (section) section.scrollIntoView({ block: 'start' })
  }, [focus])
  // Scrolls only when the top of the results lies above the top of their parent. Results that
  // start in sight stay put, so the page doesn't jump at each letter.
  useEffect(() => {
    const results = body.current
    const scrolled = results?.parentElement
    if (!query || !results || !scrolled) return
    // From further down the first results would be out of sight.
    if (results.getBoundingClientRect().top < scrolled.getBoundingClientRect().top) results.scrollIntoView()
  }, [query])
  return (
    <>
      <p className="field-note">Saved in {DATA_FOLDER}/settings.json in the project folder.</p>
      <div className="settings-search">
        {parts.office.folderTrust && <UntrustedFolder />}
        <SearchField
          aria-label="Search settings"
          placeholder="Search settings"
          value={query}
          onChange={setQuery}
          onKeyDown={press => {
            // While an input method is composing, Enter and Escape belong to it.
            if (press.nativeEvent.isComposing) return
            // Enter must not set off the browser's default, such as submitting a form. Escape is
            // held back only while there is a query: the first press clears the search, and the
            // next passes on as usual.
            if (press.key === 'Enter' || (press.key === 'Escape' && query)) press.preventDefault()
            if (press.key === 'Escape') setQuery('')
          }}
        />
      </div>
      <div ref={body} className="settings-body">
        {PROJECT_SETTINGS_GROUPS.map(({ id, label, sections }) => (
          <section
            key={id}
            className="settings-group"
            aria-label={label}
            hidden={found && !sections.some(section => found.has(section))}
          >
            <p className="settings-group-label">{label}</p>
            {sections.map(section => {
              const { title, Body } = SECTIONS[section]
              return (
                showsProjectSetting('developer', section) && (
                  <div
                    key={section}
                    data-section={section}
                    data-group={label}
                    hidden={found && !found.has(section)}
                  >
                    <PrefGroup title={title}>
                      <div className="settings-fields">
                        <Body {...parts} />
                      </div>
                    </PrefGroup>
                  </div>
                )
              )
            })}
          </section>
        ))}
      </div>
      {found?.size === 0 && (
        <output>
          No settings match “{query.trim()}”.{' '}
          <Button kind="link" onClick={() => setQuery('')}>
            Clear search
          </Button>
        </output>
      )}
    </>
  )
}
