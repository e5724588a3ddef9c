import { FILLED_ICONS, GLYPHS, ICON_PATHS } from './iconPaths'
import './Icon.css'

export { GLYPHS, ICON_PATHS }

export type IconName = keyof typeof ICON_PATHS

type IconProps = {
  readonly name: IconName
  /** In pixels, or a length such as "1em". */
  readonly size?: number | string
}

/** A line icon in the colour of the text beside it. Screen readers pass over it. */
export const Icon = ({ name, size = 14 }: IconProps) => (
  <svg
    className={FILLED_ICONS.has(name) ? 'icon icon-filled' : 'icon'}
    viewBox="0 0 16 16"
    width={size}
    height={size}
    aria-hidden="true"
  >
    <path d={ICON_PATHS[name]} />
  </svg>
)

/** The three dots of a quick menu. */
export const MoreIcon = ({ size = 16 }: { readonly size?: number }) => <Icon name="more" size={size} />

/** A sign as large as the text of its button. */
export const Glyph = ({ name }: { readonly name: keyof typeof GLYPHS }) => <Icon name={name} size="1em" />
