import './page.css';
import { createRoot } from 'react-dom/client';
import { installPageShell } from '../base/page-shell.ts';
import { Page } from './page.tsx';

installPageShell();
createRoot(document.getElementById('root') as HTMLElement).render(<Page />);
