/** Colours in code: for what style sheets can't reach, such as the terminal and the code editor. */

const APPEARANCE_EVENT = 'app:appearance'
const THEME_ELEMENT = 'color-theme'

const darkAppearance = (): MediaQueryList => window.matchMedia('(prefers-color-scheme: dark)')

/** The value of a custom property of the page, such as "--bg"; empty when it isn't set. */
export const token = (name: string): string =>
  getComputedStyle(document.documentElement).getPropertyValue(name).trim()

export const isDark = (): boolean => darkAppearance().matches

/** So much (0 to 1) of the first hex colour, and the rest of the second. */
export const mix = (first: string, second: string, share: number): string => {
  const others = rgb(second)
  return `#${rgb(first)
    .map((byte, at) => hexByte(byte * share + (others[at] ?? 0) * (1 - share)))
    .join('')}`
}

/** The hex colour with an opacity from 0 to 1. */
export const alpha = (color: string, opacity: number): string => mix(color, color, 1) + hexByte(opacity * 255)

/** How bright a hex colour is to the eye, from 0 to 1. */
export const luminance = (color: string): number => {
  const [red = 0, green = 0, blue = 0] = rgb(color)
  return (red * 299 + green * 587 + blue * 114) / 1000 / 255
}

/** How well one hex colour reads on another, from 1 to 21, as the rules for accessible pages count it. */
export const contrast = (one: string, other: string): number => {
  const [dark = 0, light = 0] = [linearLight(one), linearLight(other)].toSorted((a, b) => a - b)
  return (light + 0.05) / (dark + 0.05)
}

const linearLight = (color: string): number => {
  const [red = 0, green = 0, blue = 0] = rgb(color).map(byte => {
    const share = byte / 255
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
  })
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}

/** Calls back at the frame after the colours changed, when `token` reads the new ones. */
export const onAppearance = (changed: () => void): (() => void) => {
  const atNextFrame = (): void => void requestAnimationFrame(changed)
  const dark = darkAppearance()
  dark.addEventListener('change', atNextFrame)
  window.addEventListener(APPEARANCE_EVENT, atNextFrame)
  return () => {
    dark.removeEventListener('change', atNextFrame)
    window.removeEventListener(APPEARANCE_EVENT, atNextFrame)
  }
}

/** Puts a colour theme's style text over the palette, and says so when it changed. */
export const applyColorTheme = (css: string): void => {
  const style = document.getElementById(THEME_ELEMENT) ?? addThemeElement()
  if (style.textContent === css) return
  style.textContent = css
  window.dispatchEvent(new Event(APPEARANCE_EVENT))
}

/** Gives the page the Focused view's warm colours or takes them away, and says so when that changed it. */
export const applyWarmth = (isWarm: boolean): void => {
  const { classList } = document.documentElement
  if (classList.contains('hv-focused') === isWarm) return
  classList.toggle('hv-focused', isWarm)
  window.dispatchEvent(new Event(APPEARANCE_EVENT))
}

const addThemeElement = (): HTMLStyleElement => {
  const style = document.createElement('style')
  style.id = THEME_ELEMENT
  document.head.append(style)
  return style
}

/** Red, green and blue, each from 0 to 255. What doesn't begin with a hex digit is black. */
const rgb = (color: string): readonly number[] => {
  const text = color.replace('#', '')
  const isShort = text.length === 3 || text.length === 4
  const digits = isShort ? text.slice(0, 3).replace(/./g, '$&$&') : text.slice(0, 6)
  const value = Number.parseInt(/^[\da-f]+/i.exec(digits)?.[0] ?? '0', 16)
  return [(value >> 16) & 255, (value >> 8) & 255, value & 255]
}

const hexByte = (value: number): string => Math.round(value).toString(16).padStart(2, '0')
