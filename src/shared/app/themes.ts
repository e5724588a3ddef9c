/** The colour themes: what a theme may set, the built-in ones, and how the chosen one is found. */
import * as palettes from './themePalettes'

/** The colours a theme may set. The window names each in its styles with two hyphens before it. */
export const PALETTE_TOKENS = [
  'bg',
  'panel',
  'surface',
  'text',
  'muted',
  'faint',
  'border',
  'user-bubble',
  'accent',
  'accent-text',
  'danger',
  'ok',
  'warn',
  'info',
  'modified',
  'merged',
  'term-magenta',
  'term-cyan',
] as const

export type PaletteToken = (typeof PALETTE_TOKENS)[number]

/** Colours as "#" and 3 to 8 hexadecimal digits. A token left out keeps the window's own colour. */
export type Palette = Readonly<Partial<Record<PaletteToken, string>>>

type ThemeCredit = {
  /** The published theme it was adapted from, in a line for the credits. */
  readonly source: string
  readonly url: string
  /** The copyright line of its licence. */
  readonly holder: string
  readonly license: string
}

export type Theme = {
  /** Unique among the built-in and the imported themes. */
  readonly id: string
  readonly label: string
  /** A theme for one appearance only also decides the appearance of the window. */
  readonly kind: 'light' | 'dark' | 'both'
  readonly light?: Palette
  readonly dark?: Palette
  /** Designed for this app. */
  readonly own?: boolean
  readonly credit?: ThemeCredit
  /** Imported by the person. */
  readonly custom?: boolean
}

export type Appearance = 'system' | 'light' | 'dark'

/** The project of the editor whose own themes several of ours are adapted from. */
const VSCODE = {
  url: 'https://github.com/microsoft/vscode',
  holder: 'Copyright (c) 2015 - present Microsoft Corporation',
  license: 'MIT',
}

const GITHUB: ThemeCredit = {
  source: "Adapted from GitHub's theme for VS Code",
  url: 'https://github.com/primer/github-vscode-theme',
  holder: 'Copyright (c) 2020 Primer',
  license: 'MIT',
}

/** The built-in themes in the order of the picker. The first one stands in for a theme that is gone. */
export const COLOR_THEMES: readonly [Theme, ...Theme[]] = [
  { id: 'default', label: 'Default', kind: 'both' },
  {
    id: 'graphite',
    label: 'Graphite',
    kind: 'both',
    light: palettes.GRAPHITE_LIGHT,
    dark: palettes.GRAPHITE_DARK,
    own: true,
  },
  {
    id: 'sand',
    label: 'Sand',
    kind: 'both',
    light: palettes.SAND_LIGHT,
    dark: palettes.SAND_DARK,
    own: true,
  },
  {
    id: 'vscode-dark',
    label: 'Dark Modern',
    kind: 'dark',
    dark: palettes.VSCODE_DARK,
    credit: { source: "Adapted from VS Code's built-in Dark Modern theme", ...VSCODE },
  },
  {
    id: 'vscode-light',
    label: 'Light Modern',
    kind: 'light',
    light: palettes.VSCODE_LIGHT,
    credit: { source: "Adapted from VS Code's built-in Light Modern theme", ...VSCODE },
  },
  {
    id: 'github-light',
    label: 'GitHub Light',
    kind: 'light',
    light: palettes.GITHUB_LIGHT,
    credit: GITHUB,
  },
  { id: 'github-dark', label: 'GitHub Dark', kind: 'dark', dark: palettes.GITHUB_DARK, credit: GITHUB },
  {
    id: 'one-dark',
    label: 'One Dark',
    kind: 'dark',
    dark: palettes.ONE_DARK,
    credit: {
      source: "Adapted from Atom's One Dark themes",
      url: 'https://github.com/atom/atom',
      holder: 'Copyright (c) 2011-2022 GitHub Inc.',
      license: 'MIT',
    },
  },
  {
    id: 'monokai',
    label: 'Monokai',
    kind: 'dark',
    dark: palettes.MONOKAI,
    credit: { source: "Adapted from VS Code's built-in Monokai theme", ...VSCODE },
  },
  {
    id: 'dracula',
    label: 'Dracula',
    kind: 'dark',
    dark: palettes.DRACULA,
    credit: {
      source: 'Adapted from the Dracula theme for VS Code',
      url: 'https://github.com/dracula/visual-studio-code',
      holder: 'Copyright (c) 2016 Dracula Theme',
      license: 'MIT',
    },
  },
  {
    id: 'nord',
    label: 'Nord',
    kind: 'dark',
    dark: palettes.NORD,
    credit: {
      source: 'Adapted from the Nord theme for VS Code',
      url: 'https://github.com/nordtheme/visual-studio-code',
      holder: 'Copyright (c) 2016-present Sven Greb',
      license: 'MIT',
    },
  },
  {
    id: 'solarized-light',
    label: 'Solarized Light',
    kind: 'light',
    light: palettes.SOLARIZED_LIGHT,
    credit: { source: "Adapted from VS Code's built-in Solarized Light theme", ...VSCODE },
  },
  {
    id: 'solarized-dark',
    label: 'Solarized Dark',
    kind: 'dark',
    dark: palettes.SOLARIZED_DARK,
    credit: { source: "Adapted from VS Code's built-in Solarized Dark theme", ...VSCODE },
  },
  {
    id: 'high-contrast',
    label: 'High Contrast',
    kind: 'dark',
    dark: palettes.HIGH_CONTRAST,
    credit: { source: "Adapted from VS Code's built-in Dark High Contrast theme", ...VSCODE },
  },
]

/** The chosen theme. A built-in one wins over an imported one of the same id; an unknown id gives the first. */
export const findTheme = (id: string | undefined, custom: readonly Theme[] = []): Theme =>
  [...COLOR_THEMES, ...custom].find(theme => theme.id === id) ?? COLOR_THEMES[0]

/** The appearance the window takes: the theme's only one, or else the one the person chose. */
export const themeMode = (theme: Theme, choice: Appearance): Appearance =>
  theme.kind === 'both' ? choice : theme.kind
