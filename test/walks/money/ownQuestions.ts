/**
 * Everything that the app asks a model by itself, by the words that name it. Whoever has it ask something new adds that here.
 * None is asked twice in the same words, unless the first came to nothing; the ledger has what holds for each beyond that.
 */
export const OWN_QUESTIONS: readonly RegExp[] = [
  // In a turn of an agent's
  /^\[Plan the week\]/,
  /^\[Look back on the week\]/,
  /^\[Job done\]/,
  /^\[A correction from the owner\]/,
  /^\[A hire's question\]/,
  /^\[Task update\]/,
  /^\[Assign\]/,
  /Review this finished (job|card)/,

  // On the side
  /^You plan this project's Autopilot runs/,
  /^You read an agent's final report/,
  /^You read what an agent did on a task during its last turns/,
  /^You turn short task notes into/,
  /^You split large task cards/,
  /^You answer one question for an unattended software run/,
  /^You write short, accurate notes on how a codebase/,
]
