/** The project's settings and the team's rules, and what the two let an agent do. */
import { existsSync } from 'node:fs'
import { isDeepStrictEqual } from 'node:util'
import { defaultEffortFor, type Effort } from '../../../shared/accounts/effort'
import { familyOf } from '../../../shared/accounts/ladder'
import { isAcp } from '../../../shared/accounts/plans'
import type { AgentConfig } from '../../../shared/agents/agents'
import type { ProjectSettings, ResolvedProjectSettings } from '../../../shared/app/projectSettings'
import { toPeople } from '../../../shared/board/people'
import type { PermissionMode } from '../../../shared/permissions/permissions'
import { landingRoute } from '../../../shared/landing/rules'
import { isRule } from '../../../shared/permissions/rules'
import { WRITE_TOOLS } from '../../../shared/permissions/tools'
import { urlHost } from '../../../shared/permissions/webHosts'
import type { WorkspaceRules } from '../../../shared/server/teamServer'
import { SIDE_MODEL, type SideQuestion } from '../../accounts/sideCall'
import { loadTeam } from '../../agents/loadTeam'
import { letRun, mayRunGit, setTrusted, trustQuestion } from '../../files/project/folderTrust'
import {
  readChangedSettings,
  readOwnSettings,
  readSettings,
  saveChangedSettings,
  settingsFile,
  settingsOf,
} from '../../files/project/projectSettings'
import { MODE_RANK, withoutLooser } from '../../files/project/stricterSettings'
import { SETTINGS } from '../../files/project/teamCopy'
import { fileMark } from '../../files/replaceFile'
import { reasonOf } from '../../files/store'
import { closeToGit } from '../../git/git'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'
import type { Ask } from '../turns/oneShotCalls'

export const settingsMethods = {
  /** The settings with what follows from the project's team, and from where it lies. */
  getSettings(this: Office): ResolvedProjectSettings {
    return {
      ...this.settings,
      landingResolved: landingRoute(this.settings.landing, {
        canPr: this.landsOnGitHub,
        isReviewed: this.isReviewed({}),
      }),
      peopleResolved: this.people(),
      myUserId: this.sync?.userId,
    }
  },

  /** Puts other settings in force and saves them; those that can't be saved are in force all the same. */
  setSettings(this: Office, changed: ProjectSettings & Partial<ResolvedProjectSettings>): void {
    const { landingResolved: _, peopleResolved: __, myUserId: ___, ...settings } = changed
    const before = this.lastSavedSettings ?? this.settings
    const after = { ...settings, people: toPeople(settings.people) }
    try {
      if (this.disposed) return
      const isKnown = this.settingsMark === fileMark(settingsFile(this.folder))
      this.lastSavedSettings = before
      saveChangedSettings(this.folder, before, after)
      this.lastSavedSettings = undefined
      // What others changed in the file is still to be taken in.
      if (isKnown) this.settingsMark = fileMark(settingsFile(this.folder))
    } catch (error) {
      const reason = `The project's settings couldn't be saved (${reasonOf(error)}). What you changed holds only until the project opens next.`
      throw new Error(reason, { cause: error })
    } finally {
      this.applySettings(after)
    }
  },

  applySettings(this: Office, settings: ProjectSettings): void {
    const usualEffort = this.usualEffort()
    this.settings = settings
    this.keepTeam()
    this.settingsRev += 1
    this.replaceEffort(usualEffort)
    this.applyRules()
    this.notifyMyReviews()
    this.resumeAfterBudget()
    this.freeWaiting()
    this.pumpSprints()
  },

  /** The effort of agents on Claude for which nobody chose one. */
  usualEffort(this: Office): Effort {
    const { effort, model } = this.settings.defaults
    return effort ?? defaultEffortFor(model)
  },

  /** Agents that still have the effort that was usual take today's. */
  replaceEffort(this: Office, former: Effort): void {
    const effort = this.usualEffort()
    if (effort === former) return
    for (const agent of this.agents.values()) {
      if (isAcp(agent.config) || agent.info.effort !== former) continue
      agent.info = { ...agent.info, effort }
      this.saveAgent(agent.info.id, { effort })
    }
  },

  /**
   * The settings as the project's folder has them now, with all that the person trusts it with. While it has nothing of
   * the team, they stay as they were.
   */
  loadSettings(this: Office): ProjectSettings {
    this.settingsMark = fileMark(settingsFile(this.folder))
    const kept = this.settingsMark === undefined ? this.keptTeam()?.get(SETTINGS) : undefined
    return kept === undefined ? readSettings(this.folder) : settingsOf(this.folder, kept)
  },

  /** Takes over what a pull or an editor changed in the settings, as far as that allows nothing new. */
  takeInSettings(this: Office): void {
    const mark = fileMark(settingsFile(this.folder))
    if (mark === this.settingsMark) return
    this.settingsMark = mark
    const found = readChangedSettings(this.folder)
    if (found) this.applySettings(withoutLooser(found, this.settings))
  },

  /** The person has the project's files read again: now what waited for them counts too. */
  reloadSettings(this: Office): void {
    const found = this.lastSavedSettings ? undefined : readChangedSettings(this.folder)
    if (found && !isDeepStrictEqual(found, this.settings)) this.applySettings(found)
  },

  /**
   * Asks, when a folder from elsewhere is first opened here, whether its commands and permissions count. Until the
   * person says yes, they read as their defaults.
   */
  askForTrust(this: Office): void {
    const brought = () => ({
      settings: readOwnSettings(this.folder),
      team: loadTeam(this.folder, this.projectName, { asIs: true }).agents,
    })
    this.folderTrust = trustQuestion(this.folder, brought, { openedBefore: existsSync(this.stateFile) })
    closeToGit(this.folder, !mayRunGit(this.folder))
    this.lookAtPrograms()
  },

  /** Takes the person's answer to that. */
  trustFolder(this: Office, trusted: boolean): void {
    // Asked about nothing else, they have said no to the programs.
    if (!trusted && this.folderTrust?.brings.length === 1) letRun(this.folder, false)
    setTrusted(this.folder, trusted)
    this.askForTrust()
    // Agents that wait for this answer find it by themselves.
    for (const { request } of this.permissions.values())
      if (request.risk === 'brought') this.settlePermission(request.id, undefined)
    this.settings = this.loadSettings()
    this.settingsRev += 1
    this.setTeam(this.loadRoster({ kept: this.keptTeam() }))
  },

  /** Takes the rules of the project's team, or none. */
  setWorkspaceRules(this: Office, rules: WorkspaceRules | undefined): void {
    if (isDeepStrictEqual(rules, this.workspace)) return
    this.state.teamRules = rules
    if (!rules) this.state.teamSpend = undefined
    this.persist()
    this.applyRules()
  },

  getWorkspaceRules(this: Office): WorkspaceRules | undefined {
    return this.workspace
  },

  /** Shows every agent the mode it now has without a choice of its own. */
  applyRules(this: Office): void {
    for (const agent of this.agents.values()) {
      agent.info = { ...agent.info, defaultPermissionMode: this.capMode(this.modeFor(agent.config)) }
    }
    this.emitSnapshot()
  },

  /** The mode of an agent for which the person chose none in the window. */
  modeFor(this: Office, config: AgentConfig): PermissionMode {
    return config.permissionMode ?? this.settings.defaults.permissionMode ?? 'acceptEdits'
  },

  /** A mode, held to the loosest one that the team allows. */
  capMode(this: Office, mode: PermissionMode): PermissionMode {
    const cap = this.workspace?.maxPermissionMode ?? 'bypassPermissions'
    return MODE_RANK[mode] > MODE_RANK[cap] ? cap : mode
  },

  /** The mode that an agent runs in now. */
  liveMode(this: Office, { config, info }: LiveAgent): PermissionMode {
    return this.capMode(info.permissionMode ?? this.modeFor(config))
  },

  /** Whether the team allows a model, by any of its names. */
  allowsModel(this: Office, names: string): boolean {
    const allowed = this.workspace?.allowedModels ?? []
    return !allowed.length || allowed.some(name => names.toLowerCase().includes(name.toLowerCase()))
  },

  /** A model that the team allows on Claude: the given one, or the first that is. */
  capModel(this: Office, model = ''): string | undefined {
    const allowed = this.workspace?.allowedModels ?? []
    if (!allowed.length || (model && this.allowsModel(model))) return model || undefined
    // The list may begin with another program's.
    return allowed.find(familyOf) ?? allowed[0]
  },

  /** The model for the project's short questions on the side. */
  sideModel(this: Office): string | undefined {
    return this.capModel(SIDE_MODEL)
  },

  /** How such a question is asked. */
  sideQuestion(this: Office): SideQuestion {
    return { model: this.sideModel(), of: this.ofProject() }
  },

  /** A short question of the project's, on that model. */
  onSide(this: Office, ask: Ask): Ask {
    return prompt => ask(prompt, this.sideModel(), this.ofProject())
  },

  /** The steps that no mode and no answer allows, the team's first. */
  neverAllowed(this: Office): readonly string[] {
    return [...(this.workspace?.denyRules ?? []), ...this.settings.denyRules].filter(isRule)
  },

  /** The steps that nobody is asked about. */
  alwaysAllowed(this: Office): readonly string[] {
    return this.settings.allowRules.filter(isRule)
  },

  /**
   * Allows what an agent waits to do and wouldn't have asked for in its new mode. A question stays, since no
   * mode answers it, and so does a write that needs the person for another reason than being one.
   */
  releasePermissions(this: Office, agent: LiveAgent, mode: PermissionMode): void {
    const everything = mode === 'bypassPermissions'
    for (const { request } of this.permissions.values()) {
      const { id, agentId, toolName, input, risk } = request
      if (agentId !== agent.config.id || toolName === 'AskUserQuestion' || risk === 'brought') continue
      const allowed = urlHost(toolName, input)
        ? everything && this.settings.browserUnrestricted
        : everything ||
          (mode === 'acceptEdits' &&
            WRITE_TOOLS.has(toolName) &&
            !risk &&
            !this.changesWhatRuns(agent, toolName, input))
      // Leave to read counts for the whole team. This mode gives it to one agent, which now finds that out by itself.
      if (allowed && risk === 'read') this.settlePermission(id, undefined)
      else if (allowed) this.decidePermission(id, { allow: true })
    }
  },
}
