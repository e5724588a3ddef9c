/** What only the owner decides, never the manager. The rules rather ask once too often than once too seldom. */

const OWNER_ONLY: readonly RegExp[] = [
  // Money
  /[$£€]|\b(?:prices?|pricing|costs?|budget|pay|paid|payment|invoice|refund|discount|fees?|money|spend|spending|rates?|quote|charge)\b/i,
  // A promise
  /\b(?:promise|guarantee|commit|commitment|deadline we give|contract|agree to)\b/i,
  // Sending something outside
  /\b(?:send|sent|e-?mail|post|publish|share|reply|message)\b[^.?!]*\b(?:clients?|customers?|prospects?|leads?|public|publicly|outside|external|linkedin|list)\b/i,
  // Going out
  /\b(?:go live|goes out|send it|send them|publish it|approve (?:it|this|the) (?:before|for) (?:sending|posting))\b/i,
  // Sign-ins and codes
  /sign[- ]?in|log[- ]?in|password|passcode|2fa|api key|access key|secret|credential|account access|\b(?:code|pin)\b/i,
]

export const ownerOnly = (text: string): boolean => OWNER_ONLY.some(rule => rule.test(text))

const SECRET =
  /password|passcode|(?:sign|log)[- ]?in code|verification code|one[- ]time code|api key|secret key|access key|\b(?:2fa|pin)\b/i

/** Whether a hire asks for what nobody should ever write into a chat. */
export const asksForSecret = (text: string): boolean => SECRET.test(text)
