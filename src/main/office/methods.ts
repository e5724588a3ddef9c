/** A group of an Office's methods: a table of functions that run on the Office. */
export type Methods<Group> = { [Name in keyof Group]: OmitThisParameter<Group[Name]> }

/**
 * Installs groups of methods on a class, as if they had been written in it. A later group's method replaces
 * an earlier one's of the same name.
 */
export const install = (type: { readonly prototype: object }, groups: readonly object[]): void => {
  for (const group of groups) {
    for (const [name, value] of Object.entries(group)) {
      Object.defineProperty(type.prototype, name, { value, writable: true, configurable: true })
    }
  }
}
