/*
 * Draws menus, tooltips, a popover and a dialog as plain parts of the page, with nothing that
 * opens, places or closes them. The boxes are bare elements with the floating classes, and the
 * shared components fill them. The dialog uses `DialogPanel` without `Dialog`, so its box and its
 * width are given here. No state is kept, so the checked menu item stays the same. Each usage
 * figure is written twice, as text and as a fraction for its meter: 38% goes with 0.38 and 84%
 * with 0.84, and both have to change together.
 */
import { Button } from '../ui/buttons/Button'
import { DialogPanel } from '../ui/overlays/Dialog'
import { MenuItem, MenuLabel, MenuLine } from '../ui/overlays/Menu'
import { Meter } from '../ui/signs/Meter'
import { TextArea } from '../ui/fields/TextField'
import { TooltipText } from '../ui/overlays/Tooltip'

/**
 * Stands in for each handler that is passed here. It takes no arguments and still fits `onChange`,
 * as TypeScript lets a function ignore what it is given. The goal's `value` is fixed at empty and
 * this drops the typed text, so the field has nothing to show but its placeholder. The dialog's
 * two buttons get no handler at all.
 */
const nothing = (): void => {}

/** The floating things, held still on the page. */
export const Floating = () => (
  <>
    <div className="sheet-columns">
      <div className="floating menu sheet-still">
        <MenuItem onClick={nothing}>Open</MenuItem>
        <MenuItem onClick={nothing}>Edit</MenuItem>
        <MenuItem onClick={nothing} disabled>
          Move to…
        </MenuItem>
        <MenuItem onClick={nothing}>Copy link</MenuItem>
        <MenuLine />
        <MenuItem onClick={nothing} danger>
          Delete
        </MenuItem>
      </div>
      <div className="floating menu sheet-still">
        <MenuLabel>Reasoning effort</MenuLabel>
        <MenuItem onClick={nothing} checked={false}>
          Low
        </MenuItem>
        <MenuItem onClick={nothing} checked hint="For most work">
          Medium
        </MenuItem>
        <MenuItem onClick={nothing} checked={false}>
          High
        </MenuItem>
        <MenuLine />
        <MenuItem onClick={nothing} icon="keyboard" aside="⌘,">
          Keyboard shortcuts
        </MenuItem>
      </div>
      <div className="sheet-stack">
        <div className="floating tooltip sheet-still">
          <TooltipText>Show changes (⌘⌥3)</TooltipText>
        </div>
        <div className="floating tooltip sheet-still">
          <TooltipText>Cards that start by themselves once this one is done</TooltipText>
        </div>
        <div className="floating popover sheet-still sheet-usage">
          <b>Plan usage</b>
          <span className="small">
            5-hour window <span className="num">38%</span>
          </span>
          <Meter label="5-hour window" value={0.38} />
          <span className="small">
            Week <span className="num">84%</span>
          </span>
          <Meter label="Week" value={0.84} tone="warn" />
        </div>
      </div>
    </div>
    <div className="sheet-stage">
      <div className="dialog" style={{ width: 460 }}>
        <DialogPanel
          title="Plan a sprint"
          text="The lead reads the project and the team, then puts cards with briefs and estimates in To do. Nothing runs until you press Start sprint."
          foot={
            <>
              <Button kind="quiet">Cancel</Button>
              <Button kind="primary">Plan it</Button>
            </>
          }
          onClose={nothing}
        >
          <TextArea
            aria-label="Goal"
            value=""
            onChange={nothing}
            placeholder="Goal (optional). For example: ship the onboarding flow, with tests."
          />
        </DialogPanel>
      </div>
    </div>
  </>
)
