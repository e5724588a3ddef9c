/*
 * Shows a strip of tabs that can be switched, two sections, one of them closed at first, and a
 * line of text to read.
 */
import { useState } from 'react'
import { Button } from '../ui/buttons/Button'
import { Count } from '../ui/signs/Count'
import { Section } from '../ui/Section'
import { Tab } from '../ui/Tab'

/**
 * A name is the key of its tab and also what tells the current one, so no two may be the same.
 */
const PROJECTS = ['Stillpoint', 'Harbour Clinic', 'A project whose name is longer than its tab']

export const Pieces = () => {
  // Has to be one of `PROJECTS`, or no tab is current. Only the current tab gets a close button,
  // and that button has no handler, so the strip keeps its three tabs.
  const [current, setCurrent] = useState('Stillpoint')
  return (
    <>
      <div className="sheet-strip">
        {PROJECTS.map(name => (
          <Tab
            key={name}
            current={name === current}
            onOpen={() => setCurrent(name)}
            action={name === current && <Button icon="close" label={`Close ${name}`} size="small" />}
          >
            <span className="clip">{name}</span>
          </Tab>
        ))}
      </div>
      <div className="sheet-columns">
        <div>
          <Section title="Changed files" right={<Count>23</Count>}>
            <p className="sheet-text">pages/class.tsx</p>
          </Section>
          <Section title="Branches" defaultOpen={false} right={<Count>4</Count>}>
            <p className="sheet-text">main</p>
          </Section>
        </div>
        <p className="read">
          Sentences can be selected and copied. <span className="muted">Some matter less.</span>
        </p>
      </div>
    </>
  )
}
