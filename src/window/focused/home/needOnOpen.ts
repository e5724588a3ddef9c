/** By project: the need that its home brings into view when it next opens. */
export const needOnOpen = new Map<string, string>()

export const showNeedOnOpen = (projectId: string, itemId: string): void =>
  void needOnOpen.set(projectId, itemId)
