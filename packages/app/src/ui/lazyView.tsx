import { type ComponentType, type ReactNode, use } from "react";

export interface LazyView<P> {
  (props: P): ReactNode;
  /** Loads the code ahead of its use. A failure shows when the view is drawn. */
  preload(): Promise<unknown>;
}

/**
 * A view whose code is loaded when it is first needed. Unlike React's `lazy`, which suspends once even for code that is
 * there and then keeps its placeholder up for 300 ms, a view that was preloaded is drawn at once.
 */
export function lazyView<P extends object>(load: () => Promise<ComponentType<P>>): LazyView<P> {
  let loading: Promise<ComponentType<P>> | undefined;
  const preload = () => {
    if (loading) return loading;
    const promise = load();
    // With these marks `use` reads a promise without suspending. A failure is thrown there, into the view's boundary.
    promise.then(
      (value) => Object.assign(promise, { status: "fulfilled", value }),
      () => {},
    );
    loading = promise;
    return promise;
  };
  // biome-ignore lint/correctness/noComponentHookFactories: called once for each view, at the top of a module
  function Lazy(props: P) {
    const View = use(preload());
    return <View {...props} />;
  }
  return Object.assign(Lazy, { preload });
}
