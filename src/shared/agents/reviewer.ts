/** The agent that checks finished work: the app's own, or a reviewer that was hired before. */
export const REVIEWER_ID = 'reviewer'

/** Whether an agent is the app's own. */
export const isOwnReviewer = ({
  id,
  builtIn,
}: {
  readonly id: string
  readonly builtIn?: boolean
}): boolean => id === REVIEWER_ID && builtIn === true

/** Whether an agent checks others' work: its role holds a word such as "reviews". */
export const isReviewer = ({ id, role }: { readonly id: string; readonly role: string }): boolean =>
  id === REVIEWER_ID || /\breview/i.test(role)
