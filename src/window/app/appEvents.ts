/** Screens ask the App, or each other, to show something else by events of the window. */
import { useEffect, useEffectEvent } from 'react'
import type { KnowsTarget } from '../focused/knows/KnowsSheet'
import type { TeamChatRequest } from './places/teamChat'

/** Each event and what it carries. */
export type AppEvents = {
  /** The project's home. */
  readonly 'app:open-home': undefined
  readonly 'app:open-autopilot': undefined
  /** The board, at a card or a sprint. */
  readonly 'app:open-board': { readonly cardId?: string; readonly sprintId?: string } | undefined
  /** Where the connection to the AI is set up, or the list of all plans. */
  readonly 'app:open-connection': { readonly plans: boolean } | undefined
  /** The search for a file of the open project, by its name. */
  readonly 'app:quick-open': undefined
  /** The settings of the open project, at a section. */
  readonly 'app:project-settings': { readonly section?: string } | undefined
  /** The settings of a project, by its id, were saved. */
  readonly 'app:project-settings-changed': string
  /** A card over the page: of the open project unless another is named, and maybe one of a list to step through. */
  readonly 'app:open-card': {
    readonly cardId: string
    readonly projectId?: string | undefined
    readonly sequence?: readonly string[] | undefined
  }
  /** Which card shows over the page now, if any. */
  readonly 'app:card-shown': { readonly cardId: string | undefined }
  /** The way to one more agent. */
  readonly 'app:add-specialist': undefined
  /** The lead's chat, with a line to begin with. */
  readonly 'app:talk-to-lead': string | undefined
  /** A message of a team's chat. */
  readonly 'app:open-chat': TeamChatRequest
  /** A text for the team's chat, to be sent from there. */
  readonly 'app:share-code': string
  readonly 'app:show-pane': { readonly pane: string }
  /** An address of the project's own site, beside the page. */
  readonly 'app:see-site': string
  /** An address for the open project's browser, whose pane is asked for with it. */
  readonly 'app:browser-open': string
  /** The browser of a project, by its id, has a pane to show in. */
  readonly 'app:browser-shown': string
  /** The editor closes its file. */
  readonly 'app:editor-close': undefined
  /** What is known of the project's repository is to be read again. */
  readonly 'app:repo-changed': undefined
  /** Whether the open project's folder may bring commands and permissions. */
  readonly 'app:trust-folder': undefined
  /** The teams of a project, by its id, were folded or unfolded. */
  readonly 'app:team-fold': string
  /** The manager of a project, by its id, was asked something from its home. */
  readonly 'app:home-ask': string
  /** The home of a project, by its id, has a line about what happened while the owner was away. */
  readonly 'app:catch-up': string
  readonly 'app:knows': KnowsTarget
  /** Why the engine didn't do what a menu asked for, which has closed since. */
  readonly 'app:refused': string
  readonly 'app:tour': undefined
}

export const raise = <Name extends keyof AppEvents>(name: Name, detail?: AppEvents[Name]): void => {
  window.dispatchEvent(new CustomEvent(name, { detail }))
}

/** Calls back on every such event, until the function it gives is called. */
const onAppEvent = <Name extends keyof AppEvents>(
  name: Name,
  callback: (detail: AppEvents[Name]) => void,
): (() => void) => {
  const heard = (event: Event): void => {
    // An event without a detail carries null.
    if (event instanceof CustomEvent) callback(event.detail ?? undefined)
  }
  window.addEventListener(name, heard)
  return () => window.removeEventListener(name, heard)
}

/** Answers such events for as long as the component is there. */
export const useAppEvent = <Name extends keyof AppEvents>(
  name: Name,
  answer: (detail: AppEvents[Name]) => void,
): void => {
  const latest = useEffectEvent(answer)
  useEffect(() => onAppEvent(name, detail => latest(detail)), [name])
}
