/** A line above the text, or below it. */
export const withLine = (text: string, line: string, isAbove: boolean): string =>
  (isAbove ? [line, text] : [text, line]).filter(Boolean).join('\n\n')
