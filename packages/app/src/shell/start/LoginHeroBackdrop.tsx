import { Orbit } from "../../ui/brand/Orbit";
import "./startup.css";

/** The glow behind the start-up and sign-in screens. */
export function LoginHeroBackdrop() {
  return (
    <div className="login-hero" aria-hidden="true">
      <i className="login-hero-primary" />
      <i className="login-hero-secondary" />
      <Orbit />
    </div>
  );
}
