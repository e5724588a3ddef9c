import type { ProposedHire } from './proposals'

/** A hire's own instructions. The limits of its job stand in them, and not only on the card that the owner saw. */
const hireInstructions = (hire: ProposedHire): string => {
  const [responsibilities, scope, check] = [hire.responsibilities, hire.scope, hire.check].map(text =>
    text?.trim(),
  )
  return [
    hire.instructions.trim() || `You are ${hire.name.trim()}, ${hire.role.trim()}.`,
    responsibilities && `You are responsible for: ${responsibilities}`,
    scope &&
      `You don't touch: ${scope} If a job goes outside your responsibilities, say so and hand it back to the manager instead of doing it.`,
    check &&
      `Your work is checked by: ${check} Finish each job in a document the checker can read against the brief.`,
  ]
    .filter(Boolean)
    .join('\n\n')
}

/** A hire with those instructions. */
export const instructed = (hire: ProposedHire): ProposedHire => ({
  ...hire,
  instructions: hireInstructions(hire),
})
