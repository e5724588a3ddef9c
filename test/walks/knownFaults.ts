/**
 * Faults that the walks pass over, so that they find others behind them. Each leaves the list with its mend, and all is
 * well when the list is empty.
 */
type KnownFault = {
  /** What goes wrong, in a few words. */
  readonly name: string
  /** The walk that meets it, and the words by which it tells of it there. */
  readonly walk: string
  readonly is: RegExp
}

export const KNOWN_FAULTS: readonly KnownFault[] = [
  {
    name: 'F1: a run starts cards that nobody chose',
    walk: 'money',
    is: /^\w+ works on “[^”]+”, which nobody has started\. An idle agent took it from To do\.$/,
  },
  {
    name: 'F3: the week is planned anew after each standing job',
    walk: 'money',
    is: /^The manager is asked to plan the week again, though only standing jobs have ended/,
  },
  {
    name: 'F4: a look at the Focused view has the week planned',
    walk: 'money',
    is: /^The manager is asked to plan the week \d+ minutes after the person came to the Focused view\.$/,
  },
  {
    name: 'F6: a quit while the checks run pays for another turn',
    walk: 'money',
    is: /^\w+ is asked again to work on “[^”]+”, though the app was ended while its checks ran\.$/,
  },
  {
    name: 'F8: a standing job begins with all that its agent ever did',
    walk: 'money',
    is: /^The standing job “[^”]+” begins with \d+ tokens of what its agent did \d+ hours ago\.$/,
  },
  {
    name: "F9: a standing job that can't work comes anew",
    walk: 'money',
    is: /^The standing job “[^”]+” begins anew, though the one before still waits \((signed out|no credit)\)\.$/,
  },
  {
    name: 'F10: on a full disk, each start does the same standing jobs again',
    walk: 'money',
    is: /^The standing job “[^”]+” begins once more after a restart on a full disk\.$/,
  },
  {
    name: 'F12: the cap for the day stops no turn that has begun',
    walk: 'money',
    is: /^\w+ asks a model \d+ times more in one turn, though the \$\S+ for the day are used up\.$/,
  },
  {
    name: 'F13: at its cap, a card goes on on a dearer model',
    walk: 'money',
    is: /^“[^”]+” goes on on (Sonnet|Opus) \w+, though its budget is used up and nobody gave it more\.$/,
  },
  {
    name: 'F14: a question about its cost buys a card another cap',
    walk: 'money',
    is: /^“[^”]+” goes on because the person wrote to its agent, though its budget is used up/,
  },
]
