/*
 * Shows the small signs side by side: chips, counts, statuses, keys, a spinner, avatars and the
 * icons. It keeps no state, and the chips that can be clicked have empty handlers. The icons are
 * read from `ICON_PATHS`, so one that is added there appears here without a change, with its name
 * as its tip.
 */
import { AvatarShape } from '../ui/signs/AvatarShape'
import { Chip } from '../ui/signs/Chip'
import { Count } from '../ui/signs/Count'
import { Dot, Status } from '../ui/signs/Dot'
import type { IconName } from '../ui/signs/Icon'
import { Icon, ICON_PATHS } from '../ui/signs/Icon'
import { Kbd } from '../ui/signs/Kbd'
import { Spinner } from '../ui/signs/Spinner'

/**
 * The icon is drawn at 0.56 of the avatar's size, rounded to whole pixels: 36 gives 20, 28 gives
 * 16, 22 gives 12 and 18 gives 10. The icon's name is also the React key, so an icon can stand
 * here only once.
 */
const AGENTS: readonly (readonly [icon: IconName, color: string, size: number])[] = [
  ['agent-coder', '#4f8cf0', 36],
  ['agent-data', '#3f9f6e', 28],
  ['agent-growth', '#e05d8f', 28],
  ['agent-writer', '#c9a227', 22],
  ['agent-qa', '#2fa3a3', 18],
]

/**
 * Narrows the plain strings of `Object.keys` to the names that `Icon` takes. The keys come from
 * `ICON_PATHS` itself, so none is filtered out.
 */
const isIcon = (name: string): name is IconName => name in ICON_PATHS

/**
 * In the row of single letters the place in the list picks the colours, not the letter: "N" is 0
 * and takes `--avatar-0` with `--avatar-0-ink`, and "T" is 9. An eleventh letter would ask for
 * `--avatar-10`. The letters are keys as well, so they have to differ.
 */
export const Marks = () => (
  <>
    <div className="sheet-row">
      <Chip>Sprint</Chip>
      <Chip icon="branch">waitlist</Chip>
      <Chip tone="info" busy>
        Working
      </Chip>
      <Chip tone="ok" icon="check">
        Checks
      </Chip>
      <Chip tone="warn">Draft</Chip>
      <Chip tone="danger" icon="blocked">
        Blocked
      </Chip>
      <Chip tone="merged">Merged</Chip>
      <Chip tone="accent">Active</Chip>
      <Chip onClick={() => {}}>Auto-start on</Chip>
      <Chip dot="ready" onClick={() => {}}>
        Claude Max
      </Chip>
      <Chip small>Team lead</Chip>
      <Chip small tone="accent">
        New
      </Chip>
      <Count wants="a look">3</Count>
      <Count wants="an answer">2</Count>
      <Count>14</Count>
    </div>
    <div className="sheet-row">
      <Status tone="needs">Needs you</Status>
      <Status tone="busy">Active</Status>
      <Status tone="typing">Typing</Status>
      <Status tone="free">Idle</Status>
      <Status tone="error">Error</Status>
      <Status tone="waiting">Waiting</Status>
      <Kbd keys={['⌘', '⇧', 'B']} />
      <Kbd keys={['Esc']} />
      <Spinner />
    </div>
    <div className="sheet-row">
      {AGENTS.map(([icon, color, size]) => (
        <AvatarShape key={icon} color={color} size={size}>
          <Icon name={icon} size={Math.round(size * 0.56)} />
        </AvatarShape>
      ))}
      {['N', 'M', 'I', 'R', 'J', 'A', 'Y', 'V', 'B', 'T'].map((letter, hue) => (
        <AvatarShape key={letter} color={`var(--avatar-${hue})`} ink={`var(--avatar-${hue}-ink)`} size={28}>
          {letter}
        </AvatarShape>
      ))}
      <AvatarShape size={36}>LB</AvatarShape>
      <AvatarShape size={28} mark={<Dot tone="busy" />}>
        LB
      </AvatarShape>
      <AvatarShape size={22}>TK</AvatarShape>
    </div>
    <div className="sheet-icons">
      {Object.keys(ICON_PATHS)
        .filter(isIcon)
        .map(name => (
          <span key={name} data-tip={name}>
            <Icon name={name} size={16} />
          </span>
        ))}
    </div>
  </>
)
