/** The environment variables that the person adds for every turn, a NAME=value pair a line. */

type Variable = readonly [name: string, value: string]

const variableIn = (line: string): Variable | undefined => {
  const [, name, value = ''] = /^\s*([A-Za-z_]\w*)\s*=(.*)$/.exec(line) ?? []
  return name ? [name, value.trim().replace(/^['"]/, '').replace(/['"]$/, '')] : undefined
}

/** In their order. The last of a name counts. */
export const extraVariables = (text: string): readonly Variable[] =>
  text.split(/\r?\n/).flatMap(line => {
    const variable = variableIn(line)
    return variable ? [variable] : []
  })

/** The lines that set nothing, other than comments and empty ones. */
export const omittedLines = (text: string): readonly string[] =>
  text
    .split(/\r?\n/)
    .map(line => line.trim())
    .filter(line => line && !line.startsWith('#') && !variableIn(line))
