import type { SyntheticEvent } from 'react'

/**
 * For the `onLoad` of a picture in a button. An SVG may have a shape and no size, as most logos do: it would take its
 * width from the button, which takes its own from the picture. Such a one gets its `--shape`, its width by its height,
 * and the styles size it by the room that there is.
 */
export const noteShape = ({ currentTarget: image }: SyntheticEvent<HTMLImageElement>): void => {
  const { style, naturalWidth, naturalHeight } = image
  style.removeProperty('--shape')
  if (!naturalHeight || !image.checkVisibility()) return
  style.minWidth = '0'
  style.minHeight = '0'
  if (!image.clientWidth) style.setProperty('--shape', String(naturalWidth / naturalHeight))
  style.minWidth = ''
  style.minHeight = ''
}
