/** What a project is made of; it decides which specialists the project starts with. */

export type ProjectPart =
  | 'website'
  | 'webapp'
  | 'desktop'
  | 'mobile'
  | 'backend'
  | 'library'
  | 'data'
  | 'infra'
  | 'copy'
  | 'campaigns'
  | 'seo'
  | 'social'
  | 'brand'
  | 'ui'
  | 'visuals'
  | 'research'
  | 'analysis'
  | 'operations'
  | 'finance'

/** Roles that any kind of project may want. */
export type ProjectExtra = 'pm' | 'reviewer' | 'designer' | 'copywriter'

/** The parts in the order the person ticked them, and the extra roles. */
export type ProjectProfile = {
  readonly parts: readonly ProjectPart[]
  readonly extras: readonly ProjectExtra[]
}
