/** The agent that checks finished work: the app's own, or a reviewer that was hired before. */
export const REVIEWER_ID = 'reviewer'

/** Whether an agent checks others' work: its role holds a word such as "reviews". */
export const isReviewer = ({ id, role }: { readonly id: string; readonly role: string }): boolean =>
  id === REVIEWER_ID || /\breview/i.test(role)
