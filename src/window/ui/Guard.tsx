import type { ReactNode } from 'react'
import { Component } from 'react'

type GuardProps = {
  readonly children: ReactNode
  /** Shown when the contents can't be drawn. */
  readonly instead: ReactNode
  /** What the contents are made of: when it changes, they are tried again. */
  readonly resetKey?: unknown
}

type GuardState = { readonly failed: boolean; readonly resetKey: unknown }

/** Keeps a part that can't be drawn from taking the whole window with it. */
export class Guard extends Component<GuardProps, GuardState> {
  override state: GuardState = { failed: false, resetKey: this.props.resetKey }

  static getDerivedStateFromError(): Partial<GuardState> {
    return { failed: true }
  }

  static getDerivedStateFromProps({ resetKey }: GuardProps, state: GuardState): GuardState | null {
    return resetKey === state.resetKey ? null : { failed: false, resetKey }
  }

  override render(): ReactNode {
    return this.state.failed ? this.props.instead : this.props.children
  }
}
