/** As the `ref` of what opens where it may be out of sight, such as under a long list or in a low window. */
export const bringIntoView = (element: HTMLElement | null): void =>
  element?.scrollIntoView({ block: 'nearest' })
