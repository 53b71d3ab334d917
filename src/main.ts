import './styles/base.css';
import { boot } from './core/boot';

boot();
