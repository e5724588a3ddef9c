/*
 * Shows the version and a searchable list of the software and themes the app is built with.
 * Everything comes from one answer, api.about, and nothing but a waiting or error text is drawn
 * until it arrives. The licenses may be missing from that answer, in which case a note stands in
 * for the list. Acknowledgements filters and groups the entries, and each Credit keeps its own
 * open state.
 */
import { useState } from 'react'
import { PRODUCT_NAME } from '../../../shared/app/brand'
import type { Acknowledgement } from '../../../shared/channels/app'
import { api } from '../../app/state/api'
import { useAppAnswer } from '../../app/state/useAnswer'
import { useView } from '../../app/view'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import { SearchField } from '../../ui/fields/TextField'
import { Toggle } from '../../ui/fields/Toggle'
import type { Saves } from '../app/useSaves'
import { setView } from '../setView'
import { Awaited } from './Awaited'
import './about.css'

/** The app's version, and whose work it is built with. */
export const AboutSettings = ({ save }: Pick<Saves, 'save'>) => {
  // Decides whether the switch to the advanced tools is offered. It needs no state of its own: it
  // is there only in this view, so it is always drawn as off, and it goes away once the view has
  // changed.
  const simple = useView() === 'simple'
  const { value: about, error } = useAppAnswer(api.about)
  if (!about) return <Awaited error={error} />
  return (
    <>
      <PrefGroup title={PRODUCT_NAME}>
        <p className="setting">
          Version <span className="num">{about.version}</span>
        </p>
      </PrefGroup>
      {simple && (
        <PrefGroup title="Advanced tools">
          <Toggle
            label="Show advanced tools"
            hint="For people who build software: terminals, code changes and the engine's own settings. Your businesses and team stay the same."
            checked={false}
            onChange={() => void save(() => setView('developer'))}
          />
        </PrefGroup>
      )}
      <PrefGroup
        title="Acknowledgements"
        hint={`${PRODUCT_NAME} is built with open-source software and color themes from their authors, each used under its license. Click one for the full text.`}
      >
        {about.licenses ? (
          <Acknowledgements all={about.licenses} />
        ) : (
          <p className="muted">
            The list is made when the app is built. A development run has to make it first.
          </p>
        )}
      </PrefGroup>
    </>
  )
}

const Acknowledgements = ({ all }: { readonly all: readonly Acknowledgement[] }) => {
  const [search, setSearch] = useState('')
  // Lowercased here and in the filter, so case doesn't matter; the trim keeps a stray space at
  // either end from hiding matches.
  const sought = search.trim().toLowerCase()
  // Name and license are searched as one text, so "mit" finds packages by their license as well as
  // by name. With nothing typed, every entry matches.
  const found = all.filter(({ name, license }) => `${name} ${license}`.toLowerCase().includes(sought))
  // An entry with a source counts as a color theme and any other as software, so each lands in
  // exactly one group. Groups left empty by the search are dropped with their headings, and when
  // both are gone "Nothing matches." shows.
  const groups = [
    { title: 'Color themes', entries: found.filter(({ source }) => source) },
    { title: 'Software', entries: found.filter(({ source }) => !source) },
  ].filter(({ entries }) => entries.length)
  return (
    <div className="credits">
      <SearchField
        aria-label="Search packages and themes"
        placeholder={`Search ${all.length} packages and themes`}
        value={search}
        onChange={setSearch}
      />
      {groups.map(({ title, entries }) => (
        <section key={title}>
          <h4>{title}</h4>
          {entries.map(entry => (
            <Credit key={`${entry.name} ${entry.version}`} {...entry} />
          ))}
        </section>
      ))}
      {!groups.length && <p className="muted">Nothing matches.</p>}
    </div>
  )
}

/**
 * Version, source and link are each left out when empty; name and license always show. The link
 * stands outside the details element, so following it doesn't fold the entry open or shut.
 */
const Credit = ({ name, version, license, url, text, source }: Acknowledgement) => {
  // Follows the details element, which opens and closes by itself. The license text is rendered
  // only while open, so a long list doesn't put every full text on the page at once.
  const [open, setOpen] = useState(false)
  return (
    <div className="credit">
      <details onToggle={event => setOpen(event.currentTarget.open)}>
        <summary>
          <span className="clip">{name}</span>
          {version && <span className="muted num">{version}</span>}
          <span className="muted push">{license}</span>
        </summary>
        {open && (
          <>
            {source && <p>{source}</p>}
            <pre>{text}</pre>
          </>
        )}
      </details>
      {url && (
        <a className="link" href={url} target="_blank" rel="noreferrer">
          Link ↗<span className="spoken"> to {name}</span>
        </a>
      )}
    </div>
  )
}
