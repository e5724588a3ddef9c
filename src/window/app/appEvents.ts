/** Screens ask the App to show something else by events of the window. */

/** Each event and what it carries. */
export type AppEvents = {
  /** The project's home. */
  readonly 'app:open-home': undefined
  /** Where the connection to the AI is set up. */
  readonly 'app:open-connection': undefined
  /** The settings of the open project, at a section. */
  readonly 'app:project-settings': { readonly section: string }
}

export const raise = <Name extends keyof AppEvents>(name: Name, detail?: AppEvents[Name]): void => {
  window.dispatchEvent(new CustomEvent(name, { detail }))
}
