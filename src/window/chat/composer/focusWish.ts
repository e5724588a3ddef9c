/** A project that is still opening has no composer yet that could take the focus. */

let wishedFor: string | undefined

export const focusComposerOnceThere = (projectId: string): void => {
  wishedFor = projectId
}

/** Whether a composer that has just appeared should take the focus. It says so once. */
export const takeFocusWish = (projectId: string): boolean => {
  const isWished = wishedFor === projectId
  if (isWished) wishedFor = undefined
  return isWished
}
