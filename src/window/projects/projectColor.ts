/** The colour of a project's badge, always the same for a name. */
export const projectColor = (name: string): string => {
  let hue = 0
  for (const character of name) hue = (hue * 31 + character.charCodeAt(0)) % 360
  return `hsl(${hue} 45% 48%)`
}
