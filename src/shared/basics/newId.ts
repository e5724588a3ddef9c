/** A new id for a project, card, task, note or any other record: short, since people and agents name them too. */
export const newId = (): string => crypto.randomUUID().slice(0, 8)
