/** As the `ref` of a field that the person has just asked for: it takes the focus as soon as it is there. */
export const focusOn = (field: HTMLElement | null): void => field?.focus()
