/** A text as databases take it: without the NULs and halves of emoji that a cut or a program may leave in it. */
export const soundText = (text: string): string =>
  text.replaceAll('\0', '').replaceAll(/\p{Surrogate}/gu, '\uFFFD')
