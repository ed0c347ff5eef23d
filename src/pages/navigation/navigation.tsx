import { createContext, type ReactNode, useContext, useEffect, useMemo, useReducer, useRef } from 'react'
import type { AppRoute, RouteParams } from './routes.ts'

const BACK_STACK_LIMIT = 20

interface NavigationState {
  route: AppRoute
  params: RouteParams
  /** Rises with every step, also when the route stays, so that a page sees each request once. */
  seq: number
  backStack: readonly AppRoute[]
}

type Step = { route: AppRoute; params: RouteParams } | 'back'

function navigationReducer(state: NavigationState, step: Step): NavigationState {
  const seq = state.seq + 1
  if (step === 'back') {
    return { route: state.backStack.at(-1) ?? 'home', params: {}, seq, backStack: state.backStack.slice(0, -1) }
  }
  const backStack =
    step.route === state.route ? state.backStack : [...state.backStack, state.route].slice(-BACK_STACK_LIMIT)
  return { ...step, seq, backStack }
}

interface AppNavigation {
  route: AppRoute
  params: RouteParams
  seq: number
  navigate: (route: AppRoute, params?: RouteParams) => void
  back: () => void
}

const NavigationContext = createContext<AppNavigation | null>(null)

export function AppNavigationProvider({
  initialRoute = 'home',
  children,
}: {
  initialRoute?: AppRoute
  children: ReactNode
}) {
  const [state, step] = useReducer(navigationReducer, { route: initialRoute, params: {}, seq: 0, backStack: [] })
  const { route, params, seq } = state
  const navigation = useMemo<AppNavigation>(
    () => ({
      route,
      params,
      seq,
      navigate: (next, nextParams = {}) => step({ route: next, params: nextParams }),
      back: () => step('back'),
    }),
    [route, params, seq],
  )
  return <NavigationContext.Provider value={navigation}>{children}</NavigationContext.Provider>
}

export function useAppNavigation(): AppNavigation {
  const navigation = useContext(NavigationContext)
  if (!navigation) throw new Error('useAppNavigation must be used inside AppNavigationProvider')
  return navigation
}

/** Hands the parameters of each navigation to `route` to the page that owns it, exactly once. */
export function useRouteRequest(route: AppRoute, handler: (params: RouteParams) => void): void {
  const navigation = useAppNavigation()
  const consumed = useRef<number | null>(null)
  const latest = useRef(handler)
  latest.current = handler
  useEffect(() => {
    if (navigation.route !== route || navigation.seq === consumed.current) return
    consumed.current = navigation.seq
    latest.current(navigation.params)
  }, [navigation, route])
}
