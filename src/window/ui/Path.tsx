import { classes } from './classes'
import './Path.css'

type PathProps = {
  readonly path: string
  /** In the letters of code, and with a "/" after the folder. */
  readonly mono?: boolean
  /** The path, unless given. */
  readonly tip?: string
}

/** A file's name, then its folder. Where room runs short, the folder gives way first. */
export const Path = ({ path, mono = false, tip = path }: PathProps) => {
  const cut = path.lastIndexOf('/')
  return (
    <span className={classes('path', mono && 'path-mono')} data-tip={tip}>
      <span className="path-name">{path.slice(cut + 1)}</span>
      {cut > 0 && <span className="path-folder">{path.slice(0, mono ? cut + 1 : cut)}</span>}
    </span>
  )
}
