import { useView } from '../app/view'

export type TourStep = {
  /** The place that it is about carries this name in `data-tour`. */
  readonly target: string
  readonly title: string
  readonly body: string
}

const FOCUSED_STEPS: readonly TourStep[] = [
  {
    target: 'home',
    title: 'Your manager',
    body: "The head of your team. Click here any time for the main screen: what the team finished, what it's doing now, and anything waiting on you.",
  },
  {
    target: 'needs',
    title: 'Things that need you',
    body: "Go starts the manager's plan. Approve keeps finished work, and Ask for a change tells the manager what to fix.",
  },
  {
    target: 'lead',
    title: 'Talk to your manager',
    body: 'Ask in the box, or open the whole conversation here. Your manager plans the work, hands parts to the team, and reports back.',
  },
  { target: 'profile', title: 'You', body: "Settings and your AI plan live here. That's the tour." },
]

const ADVANCED_STEPS: readonly TourStep[] = [
  {
    target: 'composer',
    title: 'Talk to your lead',
    body: 'Say what you want done. The lead plans it, hands parts to specialists, and reports back here.',
  },
  {
    target: 'team',
    title: 'Your team',
    body: 'Each specialist is a Markdown file in the project folder. Click one to talk to it directly, or edit its instructions.',
  },
  {
    target: 'plan',
    title: 'Plan a sprint',
    body: 'The lead turns a goal into cards with what “done” means and a cost estimate. Nothing runs until you press Start sprint.',
  },
  {
    target: 'board',
    title: 'The board',
    body: 'Cards move as agents work: To do, Doing, Review, Done. A reviewer checks each one, and the sprint keeps to its budget.',
  },
  {
    target: 'panes',
    title: 'Panes',
    body: 'Overview, the editor, the browser agents use, a terminal, and every change agents made, with undo.',
  },
  {
    target: 'profile',
    title: 'You',
    body: "Settings, color themes, your connection and your team live here. That's the tour.",
  },
]

/** The tour of the current view. */
export const useSteps = (): readonly TourStep[] => (useView() === 'simple' ? FOCUSED_STEPS : ADVANCED_STEPS)
