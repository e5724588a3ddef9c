/*
 * Offers the switch between the Focused and Advanced views, and the choice of how new projects
 * treat their docs. The switch is handed `save` itself, while the docs choice goes through
 * `change` as a patch of the settings.
 */
import { PROJECTS_QUESTION, ProjectsAreChoice } from '../../firstRun/ProjectsAreChoice'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import { ViewSwitch } from '../ViewSwitch'
import type { Saves } from './useSaves'
import type { SettingsEdits } from './useSettingsEdits'

/**
 * One patch carries both the answer and `projectsAreAsked`, so neither is stored without the
 * other.
 */
export const GeneralSettings = ({ settings, change, save }: SettingsEdits & Pick<Saves, 'save'>) => (
  <>
    <PrefGroup
      title="View"
      hint="Focused shows your lead, the board and what it costs. Advanced adds the tools a developer uses. Same projects and cards in both."
    >
      <ViewSwitch save={save} />
    </PrefGroup>
    <PrefGroup
      title={PROJECTS_QUESTION}
      hint="Sets whether new projects keep their docs private or share them with your other projects. You can change this for any project later in its settings."
    >
      <ProjectsAreChoice
        value={settings.projectsAre}
        onPick={projectsAre => change({ projectsAre, projectsAreAsked: true })}
      />
    </PrefGroup>
  </>
)
