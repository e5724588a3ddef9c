import { FILLED_ICONS, ICON_PATHS } from './iconPaths'
import './Icon.css'

export { ICON_PATHS }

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
