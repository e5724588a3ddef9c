import { useView } from '../app/view'
import { JobPage } from '../pending'

/** Whether the current view has a page to show a card on. Where it hasn't, nothing offers to open one. */
export const useOpensCards = (): boolean => useView() === 'developer' || JobPage !== undefined
