/**
 * The drawings of all icons, each one path in a 16x16 box, made to be stroked; `FILLED_ICONS` are filled
 * instead. Points lie on the half units, which keeps lines sharp at 16 pixels.
 */

const circle = (x: number, y: number, radius: number): string => {
  // An SVG arc that ends where it starts isn't drawn, so a circle takes two half arcs. Both turn
  // clockwise, so the second comes back round the other side.
  const half = (across: number): string => `a${radius} ${radius} 0 1 1 ${across} 0`
  // Goes from the leftmost point over the top and back along the bottom: circle(8, 8, 6) gives M2
  // 8a6 6 0 1 1 12 0a6 6 0 1 1 -12 0z. It starts with an absolute M and ends closed, so other
  // marks can be joined on either side.
  return `M${x - radius} ${y}${half(2 * radius)}${half(-2 * radius)}z`
}

/**
 * A rectangle with round corners, placed by its upper left. The corner may be at most half of the
 * shorter side; beyond that a straight side turns negative and the outline runs over itself.
 */
const box = (x: number, y: number, width: number, height: number, corner: number): string => {
  const turn = (right: number, down: number): string => `a${corner} ${corner} 0 0 1 ${right} ${down}`
  const across = width - 2 * corner
  const along = height - 2 * corner
  // Goes round clockwise from the left end of the top side. box(4, 4, 8, 8, 2) leaves 8 - 2 * 2 =
  // 4 for each straight side and begins M6 4h4a2 2 0 0 1 2 2v4: to 10,4, round to 12,6, down to
  // 12,10.
  return (
    `M${x + corner} ${y}h${across}${turn(corner, corner)}v${along}${turn(-corner, corner)}` +
    `h${-across}${turn(-corner, -corner)}v${-along}${turn(corner, -corner)}z`
  )
}

/** Eight short lines round the middle, between two distances from it. */
const rays = (from: number, to: number): string =>
  Array.from({ length: 8 }, (_, at) => {
    // Cosine gives x and sine y, from the middle at 8,8. As y grows downwards, the lines go
    // clockwise from the right, 45 degrees apart. At a distance of 5 the second one starts at 8 +
    // 5 * 0.7071 = 11.54 on both axes.
    const point = (distance: number): string =>
      [Math.cos, Math.sin].map(part => (8 + distance * part((at * Math.PI) / 4)).toFixed(2)).join(' ')
    // Each line has its own M, so nothing joins it to the next. rays(5, 6.25) begins M13.00
    // 8.00L14.25 8.00.
    return `M${point(from)}L${point(to)}`
  }).join('')

/**
 * These shared pieces are built while the module loads, so the helpers have to stand above them.
 * The ring spans 2 to 14 both ways.
 */
const DISC = circle(8, 8, 6)
/**
 * Used by both done and agent-qa, so a change here changes both.
 */
const DONE = `${DISC}M5.5 8l2 2 3-3.5`
const FORWARD = 'M5 3.5L12.5 8 5 12.5z'
/**
 * The undo drawing mirrored, each x becoming 16 - x. Mirroring also turns the arc the other way,
 * which is why its last flag is 0 here and 1 there.
 */
const REDO = 'M10.5 3l3 3-3 3M13.5 6h-7a3.5 3.5 0 0 0 0 7h3'
/**
 * The rim at 45 degrees lies at 7 + 4.5 * 0.7071 = 10.18, so the handle at 10.5 begins just
 * outside it.
 */
const MAGNIFIER = `${circle(7, 7, 4.5)}M10.5 10.5l3 3`
/**
 * The z closes the outline with a slanted line from 12.5,5 to 9.5,2, the cut corner; the second
 * part is its fold.
 */
const PAGE = 'M9.5 2H5a1.5 1.5 0 0 0-1.5 1.5v9A1.5 1.5 0 0 0 5 14h6a1.5 1.5 0 0 0 1.5-1.5V5zM9.5 2v3h3'

/**
 * The keys become the type IconName, so a drawing added here can be used at once, and removing one
 * is a type error wherever it is named. Each value goes whole into one path, so separate marks
 * need their own M. A dot is written v.1, a stroke a tenth of a unit long.
 */
export const ICON_PATHS = {
  // Small actions, which often stand alone on a button.
  close: 'M4.5 4.5l7 7M11.5 4.5l-7 7',
  plus: 'M8 3.5v9M3.5 8h9',
  minus: 'M3.5 8h9',
  undo: 'M5.5 3l-3 3 3 3M2.5 6h7a3.5 3.5 0 0 1 0 7h-3',
  refresh: REDO,
  check: 'M3 8.5L6.5 12 13 4.5',
  spark: 'M8 2c.5 3.5 2.5 5.5 6 6-3.5.5-5.5 2.5-6 6-.5-3.5-2.5-5.5-6-6 3.5-.5 5.5-2.5 6-6z',

  more: circle(8, 3.5, 1.25) + circle(8, 8, 1.25) + circle(8, 12.5, 1.25),
  stop: box(4, 4, 8, 8, 2),
  'chevron-down': 'M4.5 6.5L8 10l3.5-3.5',
  'chevron-up': 'M4.5 9.5L8 6l3.5 3.5',
  'chevron-right': 'M6.5 4.5L10 8l-3.5 3.5',
  'arrow-left': 'M13 8H3M7 4L3 8l4 4',
  'arrow-right': 'M3 8h10M9 4l4 4-4 4',
  'arrow-up': 'M8 13V3M4 7l4-4 4 4',
  'arrow-down': 'M8 3v10M4 9l4 4 4-4',
  reply: 'M6.5 3.5l-4 4 4 4M2.5 7.5h7a4 4 0 0 1 4 4v1',
  'arrow-out': 'M4.5 11.5l7-7M6 4.5h5.5V10',
  search: MAGNIFIER,
  pin: 'M5 2.5h6M6.5 2.5V6l-2 3.5h7L9.5 6V2.5M8 9.5v4',
  expand: 'M9.5 2.75h3.75V6.5M13 3L9.25 6.75M6.5 13.25H2.75V9.5M3 13l3.75-3.75',
  reload: 'M13.25 8a5.25 5.25 0 1 1-1.7-3.87L13.25 5.75M13.25 2.5v3.25H10',
  list: 'M2.75 4h10.5M2.75 8h10.5M2.75 12h10.5',
  pinned: 'M4.5 2h7v1.25H10V6l2.25 4h-3.6v4h-1.3v-4h-3.6L6 6V3.25H4.5z',
  bubble:
    'M3.75 2.75h8.5c.85 0 1.5.65 1.5 1.5v5.5c0 .85-.65 1.5-1.5 1.5H7.5l-3 2.5v-2.5h-.75c-.85 0-1.5-.65-1.5-1.5v-5.5c0-.85.65-1.5 1.5-1.5z',
  sidebar: `${box(2, 3, 12, 10, 2)}M6 3v10`,
  grid: [box(2.5, 2.5, 4, 4, 1), box(9.5, 2.5, 4, 4, 1), box(2.5, 9.5, 4, 4, 1), box(9.5, 9.5, 4, 4, 1)].join(
    '',
  ),

  // How something stands.
  info: `${DISC}M8 7.5V11M8 5v.1`,
  question: `${DISC}M6.25 6.5a1.75 1.75 0 1 1 2.5 1.6c-.5.2-.75.5-.75 1.15M8 11.25v.1`,
  warning: 'M8 2.5l6 10.5H2zM8 6.5V9M8 11v.1',
  error: `${DISC}M8 5v3.5M8 11v.1`,
  done: DONE,
  blocked: `${DISC}M4 12l8-8`,
  hourglass: 'M4 2.5h8M4 13.5h8M5 2.5V5l3 3-3 3v2.5M11 2.5V5L8 8l3 3v2.5',
  eye: `M1.5 8Q4.5 3.5 8 3.5T14.5 8Q11.5 12.5 8 12.5T1.5 8z${circle(8, 8, 2)}`,

  // The places of a project.
  home: 'M2 7.5l6-5 6 5M3.5 6.5v7h9v-7M6.5 13.5v-4h3v4',
  board: box(2, 3, 3, 10, 1) + box(6.5, 3, 3, 6, 1) + box(11, 3, 3, 8, 1),
  autopilot: FORWARD,
  people: `${circle(6, 5, 2.5)}M1.5 13.5c0-2.5 1.5-4 4.5-4s4.5 1.5 4.5 4M10.5 3a2.5 2.5 0 0 1 0 4M12 10c1.5.5 2.5 1.5 2.5 3.5`,
  documents: `${box(2.5, 5, 8, 9, 1.5)}M5.5 5V3.5A1.5 1.5 0 0 1 7 2h5a1.5 1.5 0 0 1 1.5 1.5v6A1.5 1.5 0 0 1 12 11h-1.5`,
  note: `${box(3, 2, 10, 12, 1.5)}M5.5 5.5h5M5.5 8h5M5.5 10.5H8`,
  clock: `${DISC}M8 4.5V8l2.5 1.5`,
  chat: 'M4 2.5h8A1.5 1.5 0 0 1 13.5 4v5.5A1.5 1.5 0 0 1 12 11H7.5l-3 2.5V11H4a1.5 1.5 0 0 1-1.5-1.5V4A1.5 1.5 0 0 1 4 2.5z',

  // The panes beside a chat.
  overview: `${box(2.5, 2.5, 11, 11, 2)}M5 5.5h6M5 8h6M5 10.5h3`,
  tasks: 'M2 4.5L3.5 6 6 3M8.5 4.5H14M2 11l1.5 1.5L6 9.5M8.5 11H14',
  compare: 'M2.5 5.5h10M10 3l2.5 2.5L10 8M13.5 10.5h-10M6 8l-2.5 2.5L6 13',
  branch: `${circle(4.5, 3.5, 1.5)}${circle(4.5, 12.5, 1.5)}${circle(11.5, 5, 1.5)}M4.5 5v6M11.5 6.5c0 3-7 1.5-7 4.5`,
  editor: `${PAGE}M6.5 7.5L5 9l1.5 1.5M9.5 7.5L11 9l-1.5 1.5`,
  browser: `${DISC}M2 8h12M8 2c-3 3.5-3 8.5 0 12M8 2c3 3.5 3 8.5 0 12`,
  terminal: `${box(2, 3, 12, 10, 2)}M4.5 6l2 2-2 2M8.5 10H11`,

  // Things.
  play: FORWARD,
  pause: 'M5.5 4v8M10.5 4v8',
  todo: box(3, 3, 10, 10, 2),
  project: box(2.5, 3.5, 11, 9, 2),
  spend: `${DISC}M10 6.5C9.5 5.5 9 5 8 5s-2 .5-2 1.5S7 8 8 8s2 .5 2 1.5S9 11 8 11s-1.5-.5-2-1.5M8 4v1M8 11v1`,
  folder:
    'M2 5a1.5 1.5 0 0 1 1.5-1.5H6l1.5 2h5A1.5 1.5 0 0 1 14 7v4.5a1.5 1.5 0 0 1-1.5 1.5h-9A1.5 1.5 0 0 1 2 11.5z',
  model: 'M8 2l5.5 3v6L8 14l-5.5-3V5zM2.5 5L8 8l5.5-3M8 8v6',
  file: PAGE,
  trash: 'M2.5 4.5h11M6 4.5v-2h4v2M4 4.5l.5 8A1.5 1.5 0 0 0 6 14h4a1.5 1.5 0 0 0 1.5-1.5l.5-8',
  shop: 'M3.5 2.5h9L14 6a2 2 0 0 1-4 0 2 2 0 0 1-4 0 2 2 0 0 1-4 0zM3.5 8v5.5h9V8',
  briefcase: `${box(2, 5, 12, 8.5, 1.5)}M5.5 5V3.5a1 1 0 0 1 1-1h3a1 1 0 0 1 1 1V5M2 9h12`,
  bulb: 'M6 11c0-1.5-2-2-2-4.5a4 4 0 0 1 8 0C12 9 10 9.5 10 11zM6.5 13.5h3',
  calendar: `${box(2.5, 3.5, 11, 10, 1.5)}M2.5 7h11M5.5 2v3M10.5 2v3`,

  // The tools for writing.
  bold: 'M4.75 3.25H8.5a2.25 2.25 0 0 1 0 4.5H4.75zM4.75 7.75H9.25a2.5 2.5 0 0 1 0 5h-4.5zM5.5 3.25v9.5',
  italic: 'M7 3.25h5M4 12.75h5M9.5 3.25l-3 9.5',
  strike:
    'M2.75 8h10.5M11 4.75c-.45-1-1.55-1.6-3-1.6-1.8 0-3 .9-3 2.2 0 .25.05.5.15.7M11 10.25c.25 1.6-1.1 2.6-3 2.6-1.55 0-2.75-.65-3.2-1.75',
  code: 'M5.75 4.5L2.25 8l3.5 3.5M10.25 4.5l3.5 3.5-3.5 3.5',
  link: 'M6.75 9.25a2.75 2.75 0 0 0 3.9 0l2.1-2.1a2.75 2.75 0 0 0-3.9-3.9l-.6.6M9.25 6.75a2.75 2.75 0 0 0-3.9 0l-2.1 2.1a2.75 2.75 0 0 0 3.9 3.9l.6-.6',
  bullets: `M6.5 4h7M6.5 8h7M6.5 12h7${[4, 8, 12].map(y => circle(3.25, y, 0.45)).join('')}`,
  numbers:
    'M7.5 4h6M7.5 8h6M7.5 12h6M2.5 3.5l1.25-.85v4M2.4 10.1c.25-.95 2.35-1.05 2.35.3 0 1-2.35 1.7-2.35 2.9h2.5',
  quote: 'M3 3.5v9M6.5 4.5h6.75M6.5 8h6.75M6.5 11.5h4',
  'code-block': `${box(2, 2.75, 12, 10.5, 2)}M6.5 6.25L4.75 8 6.5 9.75M9.5 6.25L11.25 8 9.5 9.75`,
  redo: REDO,

  // The sections of settings.
  layers: 'M8 2l6 3-6 3-6-3zM2 8l6 3 6-3M2 11l6 3 6-3',
  sun: circle(8, 8, 2.5) + rays(5, 6.25),
  bell: 'M3 11.5h10L12 10V6.5a4 4 0 0 0-8 0V10zM6.5 14h3',
  sound: 'M2.5 6.25v3.5H5l3.5 3v-9.5L5 6.25zM10.75 5.75a3 3 0 0 1 0 4.5M12.5 4a5.5 5.5 0 0 1 0 8',
  keyboard: `${box(1.5, 4, 13, 8, 1.5)}M4.5 6.5v.1M7 6.5v.1M9 6.5v.1M11.5 6.5v.1M5.5 9.5h5`,
  plug: 'M5.5 2v3M10.5 2v3M4 5h8v2.5a4 4 0 0 1-8 0zM8 11.5V14',
  puzzle: 'M2.5 5.5h3a1.75 1.75 0 1 1 3 0h3v3a1.75 1.75 0 1 1 0 3v2h-9z',

  // What agents do, for their avatars.
  'agent-coder': 'M5 4.5L1.5 8 5 11.5M11 4.5L14.5 8 11 11.5M9.5 3l-3 10',
  'agent-manager': `M5.5 3h-1a1 1 0 0 0-1 1v9a1 1 0 0 0 1 1h7a1 1 0 0 0 1-1V4a1 1 0 0 0-1-1h-1${box(5.5, 2, 5, 2, 0.5)}M6 7.5h4M6 10.5h2.5`,
  'agent-sales':
    'M11 5.5c-.5-1.5-1.5-2-3-2-2 0-3 1-3 2.25S6 8 8 8s3 1 3 2.25-1 2.25-3 2.25c-1.5 0-2.5-.5-3-2M8 1.5v13',
  'agent-stocks': `${box(3, 5, 3, 5, 0.5)}${box(10, 6, 3, 5, 0.5)}M4.5 2.5V5M4.5 10v3.5M11.5 2.5V6M11.5 11v2.5`,
  'agent-growth': 'M2 12l4-4 2.5 2.5L14 5M10 5h4v4',
  'agent-designer': `M8 2L4 8.5 6 13h4l2-4.5zM8 2v6${circle(8, 9, 1)}`,
  'agent-writer': 'M4 8.5l6.5-6.5L13 4.5 6.5 11H4zM3 14h10',
  'agent-researcher': MAGNIFIER,
  'agent-data': 'M3 4a5 2 0 0 1 10 0 5 2 0 0 1-10 0v8a5 2 0 0 0 10 0V4M3 8a5 2 0 0 0 10 0',
  'agent-support': `M3 9V7.5a5 5 0 0 1 10 0V9${box(2, 9, 2.5, 3.5, 1)}${box(11.5, 9, 2.5, 3.5, 1)}M12.5 12.5c0 1-1 1.5-3 1.5`,
  'agent-ops': circle(8, 8, 4) + circle(8, 8, 1.5) + rays(4, 6),
  'agent-security': 'M8 2l5.5 2v3.5c0 3-2 5-5.5 6.5-3.5-1.5-5.5-3.5-5.5-6.5V4zM5.5 8l2 2 3-3.5',
  'agent-qa': DONE,
  'agent-launch': `M8 1.5c2.5 2 3 5 2.5 8.5h-5C5 6.5 5.5 3.5 8 1.5zM5.5 7.5L3 10v2.5L5.5 11M10.5 7.5L13 10v2.5L10.5 11M8 12v2.5${circle(8, 6, 1)}`,
  'agent-chat':
    'M3 2.5h6.5a1 1 0 0 1 1 1V7a1 1 0 0 1-1 1H6l-2 2V8H3a1 1 0 0 1-1-1V3.5a1 1 0 0 1 1-1zM13 6.5a1 1 0 0 1 1 1V11a1 1 0 0 1-1 1h-1v2l-2-2H7.5',
} as const

/**
 * Typed as plain strings, so the compiler won't notice a name that ICON_PATHS lacks: rename a key
 * there and it has to be renamed here, or Icon draws it without icon-filled. These three are made
 * of closed outlines.
 */
export const FILLED_ICONS: ReadonlySet<string> = new Set(['more', 'stop', 'pinned'])
