import { Button } from '../../ui/buttons/Button'
import './Starts.css'

type StartsProps = {
  readonly lines: readonly string[]
  readonly small?: boolean
  readonly onPick: (line: string) => void
}

/** Ready-made lines to begin with. To pick one sends nothing. */
export const Starts = ({ lines, small = false, onPick }: StartsProps) => (
  <div className="start-lines">
    {lines.map(line => (
      <Button
        key={line}
        className="start-line"
        size={small ? 'small' : undefined}
        onClick={() => onPick(line)}
      >
        {line}
      </Button>
    ))}
  </div>
)
