import { useBriefDraft } from '../board/brief/drafts'

/** What is typed in a step of the first run. It outlasts the window until the step is taken, and then `clear` ends it. */
export const useKeptText = (
  step: string,
  before = '',
): readonly [text: string, set: (text: string) => void, clear: () => void] => {
  const [draft, setDraft] = useBriefDraft(`first-run:${step}`)
  return [draft ?? before, setDraft, () => setDraft(undefined)]
}
