import { hashOf } from '../../shared/basics/hashOf'

/** How many hues the avatars of the Focused view have; the palette numbers them from 0. */
const HUES = 10

/** The hue of an agent, the same on every screen and after every start. */
export const avatarHue = (id: string): number => hashOf(id) % HUES
