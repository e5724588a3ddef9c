/** A process that opens a project, lands its card "menu", and ends. */
import { openOffice } from '../../../bench/office'
import { setAppView } from '../../../src/main/basics/appView'

const [folder = '', userData = ''] = process.argv.slice(2)
setAppView('developer')
const office = openOffice(folder, userData)
office.held = true
office.vouchFor('menu')
await office.land('menu')
office.dispose()
process.exit(0)
