/** The programs that variables name by custom, where a line doesn't set them itself: `$CC -c a.c`, `${PYTHON:-python3} a.py`. */
const TOOLS: ReadonlyMap<string, string> = new Map(
  'CC:cc CXX:c++ MAKE:make SHELL:sh PYTHON:python3 PYTHON3:python3 NODE:node NPM:npm RUBY:ruby PERL:perl PHP:php JAVA:java GO:go CARGO:cargo'
    .split(' ')
    .map(each => each.split(':') as [string, string]),
)

export const usualTool = (variable: string): string | undefined => TOOLS.get(variable)

const NAMES = Array.from(TOOLS.keys()).join('|')

/** Such a variable with the program that runs when it isn't set. */
export const WITH_USUAL_TOOL = new RegExp(
  String.raw`\$\{(?:${NAMES}):?-(?:g?cc|clang|[cg]\+\+|clang\+\+|python[\d.]*|node|npm|g?make|(?:ba|z)?sh|ruby|perl|php|java|go|cargo)\}`,
  'g',
)

const USES = new RegExp(String.raw`\$\{?(?:${NAMES})\b`)

export const usesUsualTool = (words: readonly string[]): boolean => words.some(word => USES.test(word))
