/**
 * What a box for an amount holds: a number of at least 0, or no amount when it is empty. Anything else is a slip,
 * gives nothing, and must not be taken for an empty box.
 */
export const readAmount = (text: string): { readonly amount: number | undefined } | undefined => {
  const typed = text.trim()
  if (!typed) return { amount: undefined }
  return /^(?:\d+\.?\d*|\.\d+)$/.test(typed) && Number.isFinite(Number(typed))
    ? { amount: Number(typed) }
    : undefined
}
