/** How an Office is put together from its rooms. */

/** A room's door: its groups of methods, and the fields that only it works with, made anew for each office. */
export type Room = { readonly methods: readonly object[]; readonly fields?: () => object }

/** All that some rooms give to an Office. */
export type Rooms<List extends readonly Room[]> = Together<
  Methods<List[number]['methods'][number]> | Fields<List[number]>
>

/** A group of an Office's methods: a table of functions that run on the Office. */
type Methods<Group> = { [Name in keyof Group]: OmitThisParameter<Group[Name]> }

/** Has a class inherit the rooms' methods. No two may have the same name. */
export const install = (type: { readonly prototype: object }, rooms: readonly Room[]): void => {
  const built = new Map<string, unknown>()
  for (const [name, method] of rooms.flatMap(room => room.methods).flatMap(Object.entries)) {
    if (built.has(name)) throw new Error(`Two groups have a method named ${name}.`)
    built.set(name, method)
  }
  // Defined on the class itself, they take a fifth of a second at every start: Node copies it for each one. An object made
  // without a prototype takes them at once, and gets its prototype afterwards.
  const members = Object.create(null) as object
  for (const [name, value] of built) {
    Object.defineProperty(members, name, { value, writable: true, configurable: true })
  }
  Object.setPrototypeOf(members, Object.prototype)
  Object.setPrototypeOf(type.prototype, members)
}

/** Gives a new office the fields of its rooms. */
export const furnish = (office: object, rooms: readonly Room[]): void => {
  for (const [name, value] of rooms.flatMap(room => Object.entries(room.fields?.() ?? {}))) {
    if (name in office) throw new Error(`The office has two members named ${name}.`)
    Object.assign(office, { [name]: value })
  }
}

type Fields<Of> = Of extends { readonly fields: () => infer Made } ? Made : never

type Together<Union> = (Union extends unknown ? (each: Union) => void : never) extends (
  all: infer All,
) => void
  ? All
  : never
