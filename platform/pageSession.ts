import type { Session } from './protocol'

interface StandingOrder {
  method: string
  params?: object
}

/** The session of a page. It can be let go and renewed: whoever listens hears on, and standing orders are repeated. */
export class PageSession implements Session {
  private readonly listeners: { event: string; listen: (params: never) => void }[] = []
  private readonly orders: StandingOrder[] = []

  constructor(
    private session: Session,
    public id: string,
  ) {}

  send<Answer = unknown>(method: string, params?: object, limitMs?: number): Promise<Answer> {
    return this.session.send(method, params, limitMs)
  }

  on<Params>(event: string, listen: (params: Params) => void): void {
    this.listeners.push({ event, listen })
    this.session.on(event, listen)
  }

  /** For what holds as long as the session does. */
  order(method: string, params?: object): Promise<unknown> {
    this.orders.push({ method, params })
    return this.session.send(method, params)
  }

  renew(session: Session, id: string): void {
    this.session = session
    this.id = id
    for (const { event, listen } of this.listeners) session.on(event, listen)
    for (const { method, params } of this.orders) session.send(method, params).catch(() => {})
  }
}
