import { Component, type ReactNode } from 'react'
import { errorCode, reportRendererError } from './errors'

interface Props {
  /** What is drawn; when another one comes, it is tried again. */
  of: unknown
  /** Stands there when it can't be drawn. */
  instead?: (again: () => void) => ReactNode
  children: ReactNode
}

/** Something that can't be drawn takes nothing else on the page with it. */
export class Contained extends Component<Props, { failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError = () => ({ failed: true })

  override componentDidCatch(error: unknown): void {
    reportRendererError('renderer', `drawing_${errorCode(error)}`.slice(0, 48), error)
  }

  override componentDidUpdate(before: Props): void {
    if (this.state.failed && before.of !== this.props.of) this.again()
  }

  private again = () => this.setState({ failed: false })

  override render(): ReactNode {
    return this.state.failed ? this.props.instead?.(this.again) : this.props.children
  }
}
