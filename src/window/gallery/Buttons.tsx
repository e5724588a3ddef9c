/*
 * Lays the shared buttons out as a table, with a row for each kind and a column for each state,
 * then as loose examples in other sizes and uses, and last as a narrow row of tools. The header
 * and the rows both walk `STATES`, so names and cells keep the same order. `States` calls its
 * child once per state, and the child spreads that state on its own control. The menu items here
 * have empty handlers and no state is kept, so a click changes nothing on the sheet itself.
 */
import type { ReactNode } from 'react'
import type { ButtonKind } from '../ui/buttons/Button'
import { Button } from '../ui/buttons/Button'
import { MenuItem } from '../ui/overlays/Menu'
import { MenuButton } from '../ui/buttons/MenuButton'
import { SendButton } from '../ui/buttons/SendButton'
import { SplitButton } from '../ui/buttons/SplitButton'
import { ToolRow } from '../ui/buttons/ToolRow'

/**
 * The props that tell one cell from the next. All are optional, so a control at rest gets an empty
 * object.
 */
type State = {
  /**
   * Has to be the name of the CSS pseudo-class, as `freezeStates` turns `:hover` into `:is(:hover,
   * [data-state='hover'])`. That is why Pressed says `active`.
   */
  readonly 'data-state'?: string
  readonly disabled?: boolean
  /**
   * Also picks the second of the two words in `KINDS`.
   */
  readonly busy?: boolean
}

const STATES: Readonly<Record<string, State>> = {
  Rest: {},
  Hover: { 'data-state': 'hover' },
  Pressed: { 'data-state': 'active' },
  Focus: { 'data-state': 'focus-visible' },
  Disabled: { disabled: true },
  Busy: { busy: true },
}

/**
 * The `Record` over `ButtonKind` makes the compiler ask for words when a kind is added, and the
 * new kind then gets its row by itself. A busy primary button reads index 1, "Saving…", and the
 * other five states read index 0, "Approve".
 */
const KINDS: Readonly<Record<ButtonKind, readonly [words: string, busyWords: string]>> = {
  primary: ['Approve', 'Saving…'],
  soft: ['Allow', 'Starting…'],
  secondary: ['Send back…', 'Sending…'],
  quiet: ['Costs', 'Loading…'],
  danger: ['Deny', 'Deleting…'],
  link: ['Show 2 more', 'Looking…'],
  'quiet-link': ['Clear', 'Clearing…'],
}

/**
 * `Object.keys` gives plain strings, and this narrows them for `kind` and for the lookup in
 * `KINDS`. It drops no row, since the names come from `KINDS` itself.
 */
const isKind = (name: string): name is ButtonKind => name in KINDS

const MENU = <MenuItem onClick={() => {}}>Squash and merge</MenuItem>

export const Buttons = () => (
  <>
    <div className="states">
      <span />
      {Object.keys(STATES).map(name => (
        <b key={name}>{name}</b>
      ))}
      {Object.keys(KINDS)
        .filter(isKind)
        .map(kind => (
          <States key={kind} of={kind}>
            {state => (
              <Button kind={kind} {...state}>
                {KINDS[kind][state.busy ? 1 : 0]}
              </Button>
            )}
          </States>
        ))}
      <States of="icon">{state => <Button icon="more" label="More" {...state} />}</States>
      <States of="split">
        {state => (
          <SplitButton menu={MENU} menuLabel="Other ways to merge" {...state}>
            Merge
          </SplitButton>
        )}
      </States>
    </div>
    <div className="sheet-row">
      <Button kind="primary" icon="plus" size="small">
        Card
      </Button>
      <Button icon="play" size="small">
        Start
      </Button>
      <Button kind="quiet" icon="chat">
        Ask the lead
      </Button>
      <Button kind="primary" size="large">
        Create project
      </Button>
      <Button icon="search" label="Search" size="small" />
      <MenuButton kind="quiet" menu={MENU}>
        Any status
      </MenuButton>
      <Button kind="quiet" aria-pressed>
        Stays pressed
      </Button>
      <SplitButton kind="primary" menu={MENU} menuLabel="Other ways to merge">
        Merge
      </SplitButton>
      <SendButton />
      <SendButton disabled />
      <SendButton stop />
    </div>
    <div className="sheet-row sheet-narrow">
      <ToolRow more="More tools" tools={TOOLS} />
    </div>
  </>
)

/**
 * Each tool is given in two forms, a button and a menu item with the same name. The list may stand
 * below `Buttons` because it is read only when that renders, after the module has run.
 */
const TOOLS = ['Share', 'Export PDF', 'Export Word'].map(name => ({
  key: name,
  button: <Button kind="quiet">{name}</Button>,
  entry: (
    <MenuItem key={name} onClick={() => {}}>
      {name}
    </MenuItem>
  ),
}))

/**
 * `of` is any string and not a `ButtonKind`, because the icon and split buttons have rows too.
 */
type StatesProps = {
  readonly of: string
  readonly children: (state: State) => ReactNode
}

/**
 * A fragment and not an element of its own, so the title and its six cells are direct children of
 * the `states` box, like the header's empty corner and six names.
 */
const States = ({ of: title, children }: StatesProps) => (
  <>
    <b>{title}</b>
    {Object.entries(STATES).map(([name, state]) => (
      <span key={name}>{children(state)}</span>
    ))}
  </>
)
